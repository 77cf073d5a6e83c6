/* A trainee's own profile. */
import { identityObjection } from '@/common/script/identityChecks'
import { sameCode } from '@/common/script/sameCode'
import { session } from '@/common/script/session'
import { user, type temuserinfo } from '@/common/script/user'
import { util } from '@/common/script/util'
import { ageFrom, flat, fromIdentity, genders, regionAt, regionOf, regionText } from '@/training/profile/personal'
import type { ProfileForm } from '@/training/profile/profileForm'
import { storage } from '@/platform/storage'

const resident = (r: temuserinfo) => sameCode(r.idType, 1)

export const traineeForm: ProfileForm<temuserinfo> = {
  fields: [
    { kind: 'photo', label: '照片', field: 'picturePath' },
    { kind: 'text', label: '姓名', field: 'realName', star: true },
    { kind: 'pick', label: '证件类型', field: 'idType', options: flat('idType'), star: true },
    {
      kind: 'text',
      label: '证件号码',
      field: 'identityNumber',
      star: true,
      leave: (n) => String(n ?? '').toUpperCase(),
    },
    { kind: 'pick', label: '性别', field: 'gender', options: genders, lockedWhen: resident },
    { kind: 'date', label: '出生日期', field: 'birthday', lockedWhen: resident },
    { kind: 'shown', label: '年龄', field: 'age' },
    { kind: 'phone', label: '手机号', field: 'cellNumber', star: true, maxlength: 11 },
    { kind: 'pick', label: '民族', field: 'nation', options: flat('Nation') },
    { kind: 'pick', label: '学历', field: 'qualification', options: { dictionary: 'education', shape: 'tree' } },
    { kind: 'pick', label: '技术职称', field: 'technicalTitle', options: flat('technicalTitle') },
    { kind: 'pick', label: '专业', field: 'major', options: flat('Major') },
    { kind: 'date', label: '参加工作时间', field: 'startDate' },
    { kind: 'integer', label: '本岗位年限', field: 'positionYears', unit: '年', maxlength: 2 },
    { kind: 'text', label: '所在企业名称', field: 'companyName' },
    { kind: 'text', label: '企业电话', field: 'companyPhone' },
    { kind: 'region', label: '所在地区', field: 'regionText', at: regionAt, choose: regionOf },
    { kind: 'text', label: '详细地址', field: 'address' },
    { kind: 'photo', label: '身份证正面', field: 'idCardFrontPath' },
    { kind: 'photo', label: '身份证反面', field: 'idCardBackPath' },
    { kind: 'multiline', label: '备注', field: 'remarks' },
  ],
  async load() {
    const reply = await user.temuserinfo(session.training(), String(storage.get('user_id')))
    if (!reply?.success) return undefined
    return { ...reply.data, gender: sameCode(reply.data?.gender, 1) ? '1' : '0' }
  },
  derive: [
    {
      from: ['identityNumber', 'idType'],
      apply: (r) => (resident(r) ? fromIdentity(r.identityNumber, 'birthday') : {}),
    },
    { from: ['birthday'], apply: (r) => ageFrom(r.birthday) },
    { from: ['countyname'], apply: (r) => ({ regionText: regionText(r) }) },
  ],
  checks: [
    { refuse: (r) => !r.realName?.trim(), message: '请输入姓名' },
    { refuse: (r) => resident(r) && !util.checkSFZ(r.identityNumber ?? ''), message: '请输入正确格式的身份证号' },
    { refuse: (r) => !r.identityNumber?.trim(), message: '请输入证件号码' },
    { refuse: (r) => !util.isPoneAvailable(r.cellNumber ?? ''), message: '请输入正确的手机号' },
  ],
  remoteChecks: [async (r) => (resident(r) ? identityObjection(r.realName!, r.identityNumber!) : undefined)],
}

/** The record as the server keeps it, without what only the form shows. */
export const traineeBody = ({ regionText: _, ...record }: temuserinfo): temuserinfo => record
