/*
 * The form in which trainees correct their own profile. For a resident identity card, the form reads gender, birthday
 * and age from the card's number.
 */
import { findIdentityMismatch } from '@/common/training/identityChecks'
import { isSameCode } from '@/common/script/sameCode'
import { session } from '@/common/script/session'
import { user } from '@/common/script/user'
import type { temuserinfo } from '@/common/training/profileApi'
import { util } from '@/common/script/util'
import { recordFromTrainingReply, type NoRecordResult } from '@/components/useRecord'
import { storage } from '@/platform/storage'
import type { Row } from '@/platform/types'
import {
  code,
  date,
  integer,
  multiline,
  phone,
  pick,
  region,
  readOnlyText,
  text,
  type FormState,
} from '@/record/form/table'
import {
  ageFieldFromBirthday,
  fieldsFromIdentityNumber,
  genderOptions,
  regionPickerStartCode,
  fieldsFromRegion,
  regionText,
} from '../profile/personalFields'
import {
  serverOptionsFromFlatCodeList,
  photoRow,
  createProfileFormTable,
  serverOptionsBelowTreeRoot,
} from '../profile/profileForm'

/**
 * Locking, derived fields, the format check and the identity check all use this one test, so they
 * agree on which records count as resident cards.
 */
const isResident = (r: Row) => isSameCode(r.idType, 1)
/**
 * Gender and birthday come from the card number for a resident card, so editing them by hand could
 * contradict it. For other documents the trainee fills them in.
 */
const lockedWhen = ({ record }: FormState) => isResident(record)
const star = true

/**
 * Choosing a region sets its codes and names together, so `countyname` alone is enough to trigger
 * the rebuilding of `regionText`.
 */
export const traineeFormTable = createProfileFormTable(
  [
    photoRow('照片', 'picturePath'),
    text('姓名', 'realName', { star }),
    pick('证件类型', 'idType', serverOptionsFromFlatCodeList('idType'), { star }),
    code('证件号码', 'identityNumber', { star, correctInput: (n) => String(n ?? '').toUpperCase() }),
    pick('性别', 'gender', genderOptions, { always: true, lockedWhen }),
    date('出生日期', 'birthday', { always: true, lockedWhen }),
    readOnlyText('年龄', 'age'),
    phone('手机号', 'cellNumber', { star, maxlength: 11 }),
    pick('民族', 'nation', serverOptionsFromFlatCodeList('Nation')),
    pick('学历', 'qualification', serverOptionsBelowTreeRoot('education')),
    pick('技术职称', 'technicalTitle', serverOptionsFromFlatCodeList('technicalTitle')),
    pick('专业', 'major', serverOptionsFromFlatCodeList('Major')),
    date('参加工作时间', 'startDate'),
    integer('本岗位年限', 'positionYears', { unit: '年', maxlength: 2 }),
    text('所在企业名称', 'companyName'),
    text('企业电话', 'companyPhone'),
    region('所在地区', 'regionText', fieldsFromRegion, { at: ({ record }) => regionPickerStartCode(record) }),
    text('详细地址', 'address'),
    photoRow('身份证正面', 'idCardFrontPath'),
    photoRow('身份证反面', 'idCardBackPath'),
    multiline('备注', 'remarks'),
  ],
  {
    derive: [
      {
        from: ['identityNumber', 'idType'],
        // `idType` is a source too, so switching to a resident card after typing the number still
        // fills the fields. The result also includes the age. Other documents and unreadable
        // numbers yield no fields.
        apply: (r) => (isResident(r) ? fieldsFromIdentityNumber(r.identityNumber, 'birthday') : {}),
      },
      { from: ['birthday'], apply: (r) => ageFieldFromBirthday(r.birthday) },
      { from: ['countyname'], apply: (r) => ({ regionText: regionText(r) }) },
    ],
    checks: [
      { field: 'realName', refuse: (r) => !r.realName?.trim(), message: '请输入姓名' },
      {
        field: 'identityNumber',
        // Only resident cards have to pass the format check. Any other document just needs a
        // number that is not blank, which the next check covers.
        refuse: (r) => isResident(r) && !util.checkSFZ(r.identityNumber ?? ''),
        message: '请输入正确格式的身份证号',
      },
      { field: 'identityNumber', refuse: (r) => !r.identityNumber?.trim(), message: '请输入证件号码' },
      { field: 'cellNumber', refuse: (r) => !util.isPoneAvailable(r.cellNumber ?? ''), message: '请输入正确的手机号' },
    ],
  },
)

/**
 * A missing or refused reply goes through `recordFromTrainingReply`, so callers must handle
 * `undefined` and `NoRecordResult` besides a record.
 */
export async function loadTrainee(): Promise<temuserinfo | NoRecordResult | undefined> {
  const reply = await user.temuserinfo(session.trainingCredentials(), String(storage.get('user_id')))
  if (!reply?.success) return recordFromTrainingReply(reply)
  // The gender picker has only the string keys '0' and '1', so the code is converted to one of
  // them: 1 becomes '1', anything else '0'.
  return { ...reply.data, gender: isSameCode(reply.data?.gender, 1) ? '1' : '0' }
}
/**
 * The assertions rely on the form's checks, which demand a name and a number; without a name,
 * `trim` would throw. The name is trimmed as in `traineeToSend`, so the name compared is the one
 * sent. `undefined` means no objection.
 */
export const traineeIdentityChecks = [
  async (r: temuserinfo) => (isResident(r) ? findIdentityMismatch(r.realName!.trim(), r.identityNumber!) : undefined),
]

/**
 * Converts the form's record to what the server stores: without `regionText`, which only the form uses, and without
 * spaces around the name.
 */
export const traineeToSend = ({ regionText: _, ...record }: temuserinfo): temuserinfo => ({
  ...record,
  realName: record.realName?.trim(),
})
