/* Profiles of trainees and examiners, and the address book of the hazard side. */
import type { AddressBookEntry } from '../../src/common/training/assumedTraining'
import { TERMS_OF_SERVICE } from '../seed/terms'
import { apiRefusal, apiResult, hazardPage, hazardResult, requireHazardUser, requireTrainingUser } from '../reply'
import type { Rec } from '../store'
import type { Account, Call, Family } from '../types'

const born = (idCard: string) => `${idCard.slice(6, 10)}-${idCard.slice(10, 12)}-${idCard.slice(12, 14)}`
const female = (idCard: string) => Number(idCard[16]) % 2 === 0

export const createTraineeProfile = (a: Account): Rec => ({
  id: a.userId,
  userId: a.userId,
  realName: a.name,
  picturePath: '',
  gender: female(a.idCard) ? '1' : '0',
  birthday: born(a.idCard),
  idType: '1',
  identityNumber: a.idCard,
  cellNumber: a.phone,
  qualification: '5',
  technicalTitle: '1',
  major: '8',
  nation: '1',
  startDate: '2015-07-01',
  positionYears: '3',
  companyName: '四川蜀电建设有限公司',
  companyPhone: '028-86001234',
  province: '51',
  provincename: '四川省',
  city: '5101',
  cityname: '成都市',
  county: '510181',
  countyname: '都江堰市',
  address: '建设路18号',
  remarks: '',
})
const examinerProfile = (a: Account): Rec => ({
  account: a.account,
  userId: a.userId,
  name: a.name,
  gender: female(a.idCard) ? '1' : '0',
  birthdate: born(a.idCard),
  picturePath: '',
  identityTypeCode: '1',
  identityNumber: a.idCard,
  politicalRoleCode: '1',
  position: '5',
  positionName: '高级工程师',
  certObjectId: 'wt-1',
  eligibleTypeId: 'wt-1-1',
  operTypeId: 'wt-1-1-1',
  status: '0',
  phone: a.phone,
  email: '',
  organ: '成都市安全技术考试中心',
  province: '51',
  provincename: '四川省',
  city: '5101',
  cityname: '成都市',
  county: '510104',
  countyname: '锦江区',
  address: '',
  remarks: '',
})

const profiles: Family = (server) => {
  const { store } = server
  server.seed((fresh) => fresh.put('parameter', 'key', { key: TERMS_OF_SERVICE.key, value: TERMS_OF_SERVICE.text }))

  /** Registers the calls for the profiles in one table. Users can read and change only their own profile. */
  function family(path: string, table: string, blank: (a: Account) => Rec, named: (r: Rec) => Partial<Account>) {
    const profileOf = (account: Account) => store.find(table, 'userId', account.userId) ?? blank(account)
    const ownAccount = (c: Call, id: unknown) => {
      const account = requireTrainingUser(c)
      return String(id) === account.userId ? account : undefined
    }
    server.on('GET', `${path}/detail`, (c) => {
      const account = ownAccount(c, c.query('id'))
      return account ? apiResult(profileOf(account)) : apiRefusal('没有权限')
    })
    server.on('POST', `${path}/update`, (c) => {
      const account = ownAccount(c, c.body.userId)
      if (!account) return apiRefusal('没有权限')
      const changed = named(c.body)
      const taken = (key: 'phone' | 'idCard') =>
        server.accounts.some((a) => a !== account && a.role === account.role && a[key] === changed[key])
      if (taken('phone')) return apiRefusal('此手机号已被其他账户使用')
      if (taken('idCard')) return apiRefusal('此身份证号已被其他账户使用')
      Object.assign(account, changed)
      store.put(table, 'userId', { ...c.body, userId: account.userId })
      return apiResult(true)
    })
  }
  family('/tbl_temuserinfo/temuserinfo', 'temuserinfo', createTraineeProfile, (r) => ({
    name: r.realName,
    phone: r.cellNumber,
    idCard: r.identityNumber,
  }))
  family('/api/ksjg/examiner', 'kpyInfo', examinerProfile, (r) => ({
    name: r.name,
    phone: r.phone,
    idCard: r.identityNumber,
  }))

  server.on('POST', '/api/UserApi/QueryUserInfoPaged', (c) => {
    requireHazardUser(c)
    const { PageSize, PageIndex, UserName = '' } = c.body
    const found = server.accounts
      .filter((a) => a.hazard && a.name.includes(UserName))
      .map((a): AddressBookEntry => ({
        F_UserId: a.userId,
        F_RealName: a.name,
        F_Mobile: a.phone,
        F_DepartmentName: a.role === 'dzdc' ? '地质灾害防治中心' : '安全技术考试中心',
      }))
    return hazardResult(hazardPage(found, PageIndex, PageSize))
  })
}

export default profiles
