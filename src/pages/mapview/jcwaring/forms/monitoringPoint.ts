/*
 * Describes the edit form as plain data: each row ties a label to an upper-case key of the record.
 * Codes, names, area and contact person are read-only, the rest can be edited. `checks` is empty,
 * so this table itself refuses no input; coordinates only get a warning, built with 180 for
 * longitude and 90 for latitude.
 */
import { createDegreesWarning } from '@/components/form/inputWarnings'
import { date, longText, multiline, readOnlyText, text, type FormTable } from '@/record/form/table'

const editable = { placeholder: '请输入' }

/** Form for the record of a monitoring point. Field staff can correct some of its fields on site. */
export const monitoringPointForm: FormTable = {
  layout: 'cards',
  checks: [],
  saveMessages: { failed: '保存失败!', event: 'disasterAddSuccess' },
  sections: [
    {
      title: '基本信息',
      rows: [
        readOnlyText('监测点编号', 'MONITORPOINTCODE'),
        readOnlyText('监测点名称', 'MONITORPOINTNAME'),
        readOnlyText('灾害点名称', 'DISASTERUNITNAME'),
        readOnlyText('监测区域', 'AREANAME'),
        readOnlyText('联系人', 'CONTACTPEOPLENAME'),
        text('合作单位', 'CONTACTDEPTNAME', editable),
        longText('位置', 'LOCATION', editable),
        text('经度', 'LONGITUDE', { ...editable, warnAbout: createDegreesWarning(180) }),
        text('纬度', 'LATITUDE', { ...editable, warnAbout: createDegreesWarning(90) }),
        multiline('地质特性', 'GEOFEATURE', editable),
        date('设立日期', 'SETDATE', { placeholder: '请选择' }),
      ],
    },
  ],
}
