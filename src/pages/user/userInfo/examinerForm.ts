/* Profile form of an examiner. The fields about what they may examine are read-only. */
import { mainHome } from '@/common/script/mainHome'
import { isSameCode } from '@/common/script/sameCode'
import { session } from '@/common/script/session'
import { NETWORK_ERROR_MESSAGE } from '@/common/script/submit'
import { user } from '@/common/script/user'
import type { kpyInfo } from '@/common/training/profileApi'
import type { Worktype } from '@/common/training/trainingRecords'
import { util } from '@/common/script/util'
import { recordFromTrainingReply, type NoRecordResult } from '@/components/useRecord'
import { toOptionsCodedFromZero } from '@/core/options'
import { storage } from '@/platform/storage'
import type { SaveContext } from '@/record/form/store'
import { code, multiline, phone, pick, region, readOnlyText, text } from '@/record/form/table'
import {
  ageFieldFromBirthday,
  fieldsFromIdentityNumber,
  genderOptions,
  regionPickerStartCode,
  fieldsFromRegion,
  regionText,
} from '@/training/profile/personalFields'
import {
  createServerOptions,
  serverOptionsFromFlatCodeList,
  photoRow,
  createProfileFormTable,
} from '@/training/profile/profileForm'

/**
 * Shared by the row of the title and by `examinerToSend`, so the name that is sent comes from the
 * same list from which the user picks.
 */
const position = serverOptionsFromFlatCodeList('technicalTitle')
/**
 * A missing list stays `undefined`, which keeps it distinct from a list without entries.
 */
const named = (types: Worktype[] | undefined) => types?.map(({ id, name }) => ({ key: id, value: name }))
/**
 * A function, because the form table is built when this module loads, while the credentials must
 * be those of the session at the time of each request.
 */
const credentials = () => session.trainingCredentials()
const disabled = true
const star = true

/**
 * The `derive` rules build on each other: a new identity number gives the birthdate, from which
 * the age follows, and these rows are read-only for that reason. Emptying the title also clears
 * `positionName`. Otherwise `examinerToSend`, which falls back to that field when it finds no
 * option, would send the old name without a title. The identity number is put in upper case, so a
 * final "x" becomes "X".
 */
export const examinerForm = createProfileFormTable(
  [
    photoRow('照片', 'picturePath'),
    readOnlyText('账号', 'account'),
    text('姓名', 'name', { star }),
    code('身份证号', 'identityNumber', { star, maxlength: 18, correctInput: (n) => String(n ?? '').toUpperCase() }),
    pick('性别', 'gender', genderOptions, { disabled }),
    readOnlyText('出生日期', 'birthdate'),
    readOnlyText('年龄', 'age'),
    pick('政治面貌', 'politicalRoleCode', serverOptionsFromFlatCodeList('politicCountenance')),
    pick('技术职称', 'position', position, { fills: (title) => (title ? {} : { positionName: '' }) }),
    pick(
      '发证对象',
      'certObjectId',
      createServerOptions(
        'certObject',
        () => mainHome.getFZDXList(credentials()),
        (found) => named(found?.records),
      ),
      { disabled },
    ),
    pick(
      '作业/资格类别',
      'eligibleTypeId',
      createServerOptions('eligibleType', () => mainHome.getZYZGList(credentials(), ''), named),
      { disabled },
    ),
    pick(
      '操作/单位类型',
      'operTypeId',
      createServerOptions('operType', () => mainHome.getCZDWList(credentials(), ''), named),
      { disabled },
    ),
    pick('在岗状态', 'status', toOptionsCodedFromZero('在岗 离职'), { disabled }),
    phone('手机号', 'phone', { star, maxlength: 11 }),
    text('电子邮箱', 'email'),
    text('所在单位', 'organ'),
    region('所在地区', 'regionText', fieldsFromRegion, { at: ({ record }) => regionPickerStartCode(record) }),
    text('详细地址', 'address'),
    multiline('备注', 'remarks'),
  ],
  {
    derive: [
      { from: ['identityNumber'], apply: (r) => fieldsFromIdentityNumber(r.identityNumber, 'birthdate') },
      { from: ['birthdate'], apply: (r) => ageFieldFromBirthday(r.birthdate) },
      { from: ['countyname'], apply: (r) => ({ regionText: regionText(r) }) },
    ],
    checks: [
      { field: 'name', refuse: (r) => !r.name?.trim(), message: '请输入姓名' },
      {
        field: 'identityNumber',
        // A record without a number passes '' to the check, not `undefined`.
        refuse: (r) => !util.checkSFZ(r.identityNumber ?? ''),
        message: '请输入正确格式的身份证号',
      },
      { field: 'phone', refuse: (r) => !util.isPoneAvailable(r.phone ?? ''), message: '请输入正确的手机号' },
    ],
  },
)

/**
 * Reads the profile of the signed-in examiner. A successful reply gives a shallow copy, so setting
 * a field of the record leaves the reply unchanged. Any other reply, or none, goes to
 * `recordFromTrainingReply`.
 */
export async function loadExaminer(): Promise<kpyInfo | NoRecordResult | undefined> {
  const reply = await user.kpyInfo(credentials(), String(storage.get('user_id')))
  return reply?.success ? { ...reply.data } : recordFromTrainingReply(reply)
}
/**
 * Checks that need the server. Each resolves with a message to refuse the profile, or with
 * `undefined` to accept it.
 */
export const examinerIdentityChecks = [
  async (r: kpyInfo) => {
    // The reply has two levels of success: the outer one says whether the request worked, the
    // inner one whether name and number match. The name is trimmed here as in `examinerToSend`, so
    // the name that is checked is also the one that is sent.
    const reply = await user.identityAuthKpy(credentials(), { fullName: r.name?.trim(), idCard: r.identityNumber })
    if (!reply?.success) return reply?.data?.errorMessage || reply?.msg || NETWORK_ERROR_MESSAGE
    return reply.data?.success ? undefined : reply.data?.errorMessage || '姓名和身份证号不匹配'
  },
]

/**
 * Returns the profile as the server expects it: the document is always an identity card, and the name of the
 * professional title is sent as well.
 */
export function examinerToSend(record: kpyInfo, { options }: SaveContext): kpyInfo {
  // Works on a copy, because `regionText` is deleted next and the open form still shows it. That
  // field is only derived from the other region fields.
  const profile = { ...record }
  delete profile.regionText
  // If the options lack the code of the record, `title` is `undefined` and the stored
  // `positionName` is kept.
  const title = options(position).find((o) => isSameCode(o.key, record.position))
  return {
    ...profile,
    name: record.name?.trim(),
    identityTypeCode: '1',
    positionName: title?.value ?? record.positionName,
  }
}
