import { plain, slot, type ViewTable } from '@/record/view/table'

/** View of a monitoring point with its warning, devices and files. */
export const monitoringPointView: ViewTable = {
  sections: [
    {
      title: '基本信息',
      rows: [
        plain('监测点编号', 'MONITORPOINTCODE'),
        plain('监测点名称', 'MONITORPOINTNAME'),
        plain('灾害点名称', 'DISASTERUNITNAME'),
        plain('监测区域', 'AREANAME'),
        plain('联系人', 'CONTACTPEOPLENAME'),
        plain('合作单位', 'CONTACTDEPTNAME'),
        plain('位置', 'LOCATION'),
        plain('经度', 'LONGITUDE'),
        plain('纬度', 'LATITUDE'),
        plain('地质特性', 'GEOFEATURE'),
        plain('设立日期', 'SETDATE'),
      ],
    },
    { title: '预警消息', rows: [slot('warning')] },
    { title: '设备信息', rows: [slot('devices')] },
    { title: '多媒体', rows: [slot('media')] },
  ],
}

/** View of a monitoring device with the warning of the chosen sensor. */
export const monitoringDeviceView: ViewTable = {
  sections: [
    {
      title: '基本信息',
      rows: [
        plain('设备名称', 'NAME'),
        plain('设备类型', 'DEVICETYPENAME'),
        plain('设备厂商', 'MANUFACTURER'),
        plain('地理位置', 'LOCATION'),
      ],
    },
    { title: '预警消息', rows: [slot('warning')] },
    { title: '传感器列表', rows: [slot('sensors')] },
  ],
}
