/* The profile form of a training sign-up: its fields, what follows from what, and what is sent. */
import { ageOf, identityFacts } from '@/common/script/identity'
import { sameCode } from '@/common/script/sameCode'
import type { NationalCertificate, SignupProfile } from '@/common/script/trainingRecords'
import { util } from '@/common/script/util'
import type { Row } from '@/platform/types'
import type { ProfileField, ProfileForm } from '@/training/profile/profileForm'

/** The profile with the addresses that only the form shows. */
export type Edited = SignupProfile

const flat = (dictionary: string) => ({ dictionary, shape: 'flat' as const })

export const takeCertificate = (c: NationalCertificate): Partial<Edited> => ({
  countryCertificateId: c.certId,
  firstCertificateDate: c.firstCertDate,
  reviewDate: c.nextReplyTime,
  certificateStartDate: c.beginTime,
  certificateEndDate: c.endTime,
})

/** An initial training has no renewal: its class name says so. */
const fields = (initial: boolean): ProfileField<Edited>[] => {
  const lockedWhen = () => initial
  const shown = (label: string, field: keyof Edited & string): ProfileField<Edited> => ({ kind: 'shown', label, field })
  return [
    shown('姓名', 'name'),
    {
      kind: 'pick',
      label: '性别',
      field: 'gender',
      options: [
        { key: '0', value: '男' },
        { key: '1', value: '女' },
      ],
    },
    { kind: 'date', label: '出生日期', field: 'birthday' },
    shown('身份证号', 'identity'),
    { kind: 'integer', label: '年龄', field: 'age' },
    { kind: 'pick', label: '技术职称', field: 'technicalTitle', options: flat('technicalTitle') },
    { kind: 'pick', label: '专业', field: 'major', options: flat('Major') },
    { kind: 'pick', label: '从事专业', field: 'workMajor', options: flat('Major') },
    { kind: 'pick', label: '职务', field: 'post', options: flat('Post') },
    { kind: 'pick', label: '学历', field: 'qualification', options: { dictionary: 'education', shape: 'tree' } },
    { kind: 'date', label: '参加工作时间', field: 'startWorkTime' },
    { kind: 'pick', label: '民族', field: 'nation', options: flat('Nation') },
    { kind: 'decimal', label: '本岗位年限', field: 'positionYears', leave: wholeYears },
    { kind: 'text', label: '所在企业名称', field: 'companyName' },
    { kind: 'text', label: '企业电话', field: 'companyPhone' },
    { kind: 'phone', label: '联系电话', field: 'phone' },
    {
      kind: 'pick',
      label: '换证类型',
      field: 'renewalTypeYear',
      lockedWhen,
      options: [
        { key: '3', value: '3年换证' },
        { key: '6', value: '6年换证' },
      ],
    },
    {
      kind: 'pickRecord',
      label: '国家证件ID',
      field: 'countryCertificateId',
      rows: 'certificateList',
      show: 'certId',
      choose: (row: Row) => takeCertificate(row as NationalCertificate),
      lockedWhen,
    },
    shown('初发证日期', 'firstCertificateDate'),
    shown('应复审日期', 'reviewDate'),
    shown('证书生效日期', 'certificateStartDate'),
    shown('证书失效日期', 'certificateEndDate'),
    { kind: 'multiline', label: '备注', field: 'remarks' },
  ].map((field) => ({ placeholder: '请填写', ...field }) as ProfileField<Edited>)
}

/** 2.5 years in a post are two full ones. */
export function wholeYears(typed: unknown): unknown {
  const years = Math.trunc(Number(typed))
  return typed === '' || typed == null || Number.isNaN(years) ? typed : String(years)
}

const absent = (code: unknown) => sameCode(code, '')

export const signupProfileForm = (initial: boolean, load: () => Promise<Edited | undefined>): ProfileForm<Edited> => ({
  fields: fields(initial),
  load: async () => {
    const profile = await load()
    if (!profile) return undefined
    const certificateList = profile.certificateList ?? []
    return {
      ...profile,
      headimg: util.GetminiOUrl(profile.personalAvatar),
      certificateList,
      // The server may remember an interval that belongs to an earlier sign-up.
      renewalTypeYear: '',
      countryCertificateId: '',
      ...(certificateList[0] && takeCertificate(certificateList[0])),
    }
  },
  derive: [
    { from: ['identity'], apply: (r) => (sameCode(r.idType, 1) ? known(identityFacts(r.identity ?? '')) : {}) },
    { from: ['birthday'], apply: (r) => known({ age: ageOf(r.birthday) }) },
  ],
  checks: [
    { refuse: (r) => !r.name, message: '请填写姓名' },
    { refuse: (r) => absent(r.gender), message: '请选择性别' },
    { refuse: (r) => absent(r.workMajor), message: '请选择从事专业' },
    { refuse: (r) => absent(r.major), message: '请选择专业' },
    { refuse: (r) => absent(r.technicalTitle), message: '请选择技术职称' },
    { refuse: (r) => absent(r.post), message: '请选择职务' },
    { refuse: (r) => absent(r.qualification), message: '请选择学历' },
    { refuse: (r) => !r.birthday, message: '请选择出生日期' },
    { refuse: (r) => !Number(r.age), message: '请输入年龄' },
    { refuse: (r) => !util.isPoneAvailable(String(r.phone ?? '')), message: '手机号码有误，请重填' },
  ],
})

/** Only what is known replaces anything. */
function known(facts: Partial<Edited> | undefined): Partial<Edited> {
  return Object.fromEntries(Object.entries(facts ?? {}).filter(([, value]) => value !== undefined))
}

/** The profile as it goes into the sign-up: everything that was received, with what was changed. */
export function signupBody(r: Edited): Edited {
  const years = Number(r.positionYears)
  return {
    ...r,
    gender: Number(r.gender),
    positionYears: absent(r.positionYears) || Number.isNaN(years) ? r.positionYears : Math.min(99, Math.max(0, years)),
    personalAvatar: r.headimg || r.personalAvatar,
    idType: absent(r.idType) ? '1' : r.idType,
  }
}

export const blankProfile: Edited = {
  name: '',
  identity: '',
  idType: '',
  gender: '',
  birthday: '',
  age: '',
  personalAvatar: '',
  phone: '',
  companyName: '',
  companyPhone: '',
  startWorkTime: '',
  positionYears: '',
  qualification: '',
  technicalTitle: '',
  major: '',
  workMajor: '',
  post: '',
  nation: '',
  remarks: '',
  certificateList: [],
  countryCertificateId: '',
  firstCertificateDate: '',
  reviewDate: '',
  certificateStartDate: '',
  certificateEndDate: '',
  renewalTypeYear: '',
}
