/* Profile form of a training sign-up: its fields, checks, derived values, and the profile to send. */
import { ageFromBirthday, readIdentityNumber } from '@/common/training/identity'
import { isSameCode } from '@/common/script/sameCode'
import type { NationalCertificate, SignupProfile } from '@/common/training/trainingRecords'
import { util } from '@/common/script/util'
import type { Row } from '@/platform/types'
import { date, decimal, integer, multiline, phone, pick, readOnlyText, star, text } from '@/record/form/table'
import { genderOptions } from '@/training/profile/personalFields'
import {
  serverOptionsFromFlatCodeList,
  CHECKING_MESSAGE,
  createProfileFormTable,
  serverOptionsBelowTreeRoot,
} from '@/training/profile/profileForm'

export const fieldsFromCertificate = (c: NationalCertificate): Partial<SignupProfile> => ({
  countryCertificateId: c.certId,
  firstCertificateDate: c.firstCertDate,
  reviewDate: c.nextReplyTime,
  certificateStartDate: c.beginTime,
  certificateEndDate: c.endTime,
})

/**
 * Rows of the form. `disabled`: whether the user can't choose a certificate. This is so in an initial training, where
 * there is no certificate to renew.
 */
const rows = (disabled: boolean) =>
  [
    readOnlyText('姓名', 'name', star),
    pick('性别', 'gender', genderOptions, star),
    date('出生日期', 'birthday', star),
    readOnlyText('身份证号', 'identity'),
    integer('年龄', 'age', star),
    pick('技术职称', 'technicalTitle', serverOptionsFromFlatCodeList('technicalTitle'), star),
    pick('专业', 'major', serverOptionsFromFlatCodeList('Major'), star),
    pick('从事专业', 'workMajor', serverOptionsFromFlatCodeList('Major'), star),
    pick('职务', 'post', serverOptionsFromFlatCodeList('Post'), star),
    pick('学历', 'qualification', serverOptionsBelowTreeRoot('education'), star),
    date('参加工作时间', 'startWorkTime'),
    pick('民族', 'nation', serverOptionsFromFlatCodeList('Nation')),
    decimal('本岗位年限', 'positionYears', { correctInput: toWholeYears }),
    text('所在企业名称', 'companyName'),
    text('企业电话', 'companyPhone'),
    phone('联系电话', 'phone', star),
    pick('换证类型', 'renewalTypeYear', renewals, { disabled }),
    pick('国家证件ID', 'countryCertificateId', ({ record }) => certificatesOf(record).map(asOption), {
      disabled,
      always: true,
      fills: (id, { record }) => {
        const chosen = certificatesOf(record).find(({ certId }) => certId === id)
        return chosen ? fieldsFromCertificate(chosen) : {}
      },
    }),
    readOnlyText('初发证日期', 'firstCertificateDate'),
    readOnlyText('应复审日期', 'reviewDate'),
    readOnlyText('证书生效日期', 'certificateStartDate'),
    readOnlyText('证书失效日期', 'certificateEndDate'),
    multiline('备注', 'remarks'),
  ].map((row) => ({ placeholder: '请填写', ...row }))
const renewals = [
  { key: '3', value: '3年换证' },
  { key: '6', value: '6年换证' },
]
const certificatesOf = ({ certificateList }: Row): NationalCertificate[] => certificateList ?? []
const asOption = ({ certId }: NationalCertificate) => ({ key: certId, value: certId })

/** Rounds a number of years down: 2.5 becomes 2. Other input stays as it is. */
export function toWholeYears(typed: unknown): unknown {
  const years = Math.trunc(Number(typed))
  return typed === '' || typed == null || Number.isNaN(years) ? typed : String(years)
}

const isEmpty = (code: unknown) => isSameCode(code, '')

/** Returns the profile with the initial values of the form. */
export function profileWithInitialValues(profile: SignupProfile): SignupProfile {
  const certificateList = profile.certificateList ?? []
  return {
    ...profile,
    // The URL of the picture. The sign-up sends this URL back as `personalAvatar`, in place of the path.
    headimg: util.GetminiOUrl(profile.personalAvatar),
    certificateList,
    // Clear the renewal interval: the server may return the interval of an earlier sign-up.
    renewalTypeYear: '',
    countryCertificateId: '',
    ...(certificateList[0] && fieldsFromCertificate(certificateList[0])),
  }
}

export const createSignupProfileForm = (initial: boolean) =>
  createProfileFormTable(rows(initial), {
    again: CHECKING_MESSAGE,
    derive: [
      {
        from: ['identity'],
        apply: (r) => (isSameCode(r.idType, 1) ? onlyKnown(readIdentityNumber(r.identity ?? '')) : {}),
      },
      { from: ['birthday'], apply: (r) => onlyKnown({ age: ageFromBirthday(r.birthday) }) },
    ],
    checks: [
      { field: 'name', refuse: (r) => !r.name, message: '请填写姓名' },
      { field: 'gender', refuse: (r) => isEmpty(r.gender), message: '请选择性别' },
      { field: 'workMajor', refuse: (r) => isEmpty(r.workMajor), message: '请选择从事专业' },
      { field: 'major', refuse: (r) => isEmpty(r.major), message: '请选择专业' },
      { field: 'technicalTitle', refuse: (r) => isEmpty(r.technicalTitle), message: '请选择技术职称' },
      { field: 'post', refuse: (r) => isEmpty(r.post), message: '请选择职务' },
      { field: 'qualification', refuse: (r) => isEmpty(r.qualification), message: '请选择学历' },
      { field: 'birthday', refuse: (r) => !r.birthday, message: '请选择出生日期' },
      { field: 'age', refuse: (r) => !Number(r.age), message: '请输入年龄' },
      { field: 'phone', refuse: (r) => !util.isPoneAvailable(String(r.phone ?? '')), message: '手机号码有误，请重填' },
    ],
  })

/** Removes the values that are `undefined`, so that they don't overwrite the values in the form. */
function onlyKnown(facts: Partial<SignupProfile> | undefined): Partial<SignupProfile> {
  return Object.fromEntries(Object.entries(facts ?? {}).filter(([, value]) => value !== undefined))
}

/** Returns the profile as the sign-up sends it: all fields that the server gave, with the user's changes. */
export function signupProfileToSend(r: SignupProfile): SignupProfile {
  const years = Number(r.positionYears)
  return {
    ...r,
    gender: Number(r.gender),
    positionYears: isEmpty(r.positionYears) || Number.isNaN(years) ? r.positionYears : Math.min(99, Math.max(0, years)),
    personalAvatar: r.headimg || r.personalAvatar,
    idType: isEmpty(r.idType) ? '1' : r.idType,
  }
}

export const blankProfile: SignupProfile = {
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
