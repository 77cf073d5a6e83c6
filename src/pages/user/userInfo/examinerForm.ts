/* An examiner's own profile. What the examiner may examine is shown here and decided elsewhere. */
import { reactive } from 'vue'
import { mainHome } from '@/common/script/mainHome'
import { sameCode } from '@/common/script/sameCode'
import { session } from '@/common/script/session'
import { NO_ANSWER } from '@/common/script/submit'
import { user, type kpyInfo } from '@/common/script/user'
import { util } from '@/common/script/util'
import type { Option } from '@/core/options'
import { ageFrom, flat, fromIdentity, genders, regionAt, regionOf, regionText } from '@/training/profile/personal'
import type { ProfileForm, ProfileFormState } from '@/training/profile/profileForm'
import { storage } from '@/platform/storage'

const position = flat('technicalTitle')

export function examinerForm(): ProfileForm<kpyInfo> {
  const as = session.training()
  const named = (read: Promise<{ id: string; name: string }[] | undefined | false>) => {
    const options = reactive<Option[]>([])
    void read.then((rows) => options.push(...(rows || []).map(({ id, name }) => ({ key: id, value: name }))))
    return options
  }
  const decided = () => true
  return {
    fields: [
      { kind: 'photo', label: '照片', field: 'picturePath' },
      { kind: 'shown', label: '账号', field: 'account' },
      { kind: 'text', label: '姓名', field: 'name', star: true },
      {
        kind: 'text',
        label: '身份证号',
        field: 'identityNumber',
        star: true,
        maxlength: 18,
        leave: (n) => String(n ?? '').toUpperCase(),
      },
      { kind: 'pick', label: '性别', field: 'gender', options: genders, lockedWhen: decided },
      { kind: 'shown', label: '出生日期', field: 'birthdate' },
      { kind: 'shown', label: '年龄', field: 'age' },
      { kind: 'pick', label: '政治面貌', field: 'politicalRoleCode', options: flat('politicCountenance') },
      { kind: 'pick', label: '技术职称', field: 'position', options: position },
      {
        kind: 'pick',
        label: '发证对象',
        field: 'certObjectId',
        options: named(mainHome.getFZDXList(as).then((r) => r?.success && r.data.records)),
        lockedWhen: decided,
      },
      {
        kind: 'pick',
        label: '作业/资格类别',
        field: 'eligibleTypeId',
        options: named(mainHome.getZYZGList(as, '').then((r) => r?.success && r.data)),
        lockedWhen: decided,
      },
      {
        kind: 'pick',
        label: '操作/单位类型',
        field: 'operTypeId',
        options: named(mainHome.getCZDWList(as, '').then((r) => r?.success && r.data)),
        lockedWhen: decided,
      },
      {
        kind: 'pick',
        label: '在岗状态',
        field: 'status',
        options: [
          { key: '0', value: '在岗' },
          { key: '1', value: '离职' },
        ],
        lockedWhen: decided,
      },
      { kind: 'phone', label: '手机号', field: 'phone', star: true, maxlength: 11 },
      { kind: 'text', label: '电子邮箱', field: 'email' },
      { kind: 'text', label: '所在单位', field: 'organ' },
      { kind: 'region', label: '所在地区', field: 'regionText', at: regionAt, choose: regionOf },
      { kind: 'text', label: '详细地址', field: 'address' },
      { kind: 'multiline', label: '备注', field: 'remarks' },
    ],
    async load() {
      const reply = await user.kpyInfo(session.training(), String(storage.get('user_id')))
      return reply?.success ? { ...reply.data } : undefined
    },
    derive: [
      { from: ['identityNumber'], apply: (r) => fromIdentity(r.identityNumber, 'birthdate') },
      { from: ['birthdate'], apply: (r) => ageFrom(r.birthdate) },
      { from: ['countyname'], apply: (r) => ({ regionText: regionText(r) }) },
    ],
    checks: [
      { refuse: (r) => !r.name?.trim(), message: '请输入姓名' },
      { refuse: (r) => !util.checkSFZ(r.identityNumber ?? ''), message: '请输入正确格式的身份证号' },
      { refuse: (r) => !util.isPoneAvailable(r.phone ?? ''), message: '请输入正确的手机号' },
    ],
    remoteChecks: [
      async (r) => {
        const reply = await user.identityAuthKpy(session.training(), { fullName: r.name, idCard: r.identityNumber })
        if (reply?.success && reply.data?.success) return undefined
        return reply?.data?.errorMessage || (reply ? reply.msg || '姓名和身份证号不匹配' : NO_ANSWER)
      },
    ],
  }
}

/** The record as the server keeps it: identity cards only, and the title with its name. */
export function examinerBody(record: kpyInfo, form: ProfileFormState<kpyInfo>): kpyInfo {
  const kept = { ...record }
  delete kept.regionText
  const title = form.options(position).find((o) => sameCode(o.key, record.position))
  return { ...kept, identityTypeCode: '1', positionName: title?.value ?? record.positionName }
}
