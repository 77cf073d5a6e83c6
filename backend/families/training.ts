/* Notices, work types, organisations and sign-ups of the training side. */
import type {
  NationalCertificate,
  SignupConfirmation,
  SignupProfile,
  TrainClass,
  TrainOrgan,
  TrainOrganInfo,
  TrainSignup,
} from '../../src/common/training/trainingRecords'
import { timeFromNow } from '../clock'
import { apiRefusal, apiResult, requireApp, requireTrainingUser } from '../reply'
import { seedExams } from '../seed/exams'
import { seedTraining } from '../seed/training'
import type { Rec } from '../store'
import { createTraineeProfile } from './profiles'
import { createId, isCourseOver, trainingPageResult, formatClassTime, createTrainingLookups } from '../trainingData'
import type { Account, Call, Family } from '../types'

const training: Family = (server) => {
  const { store } = server
  server.seed((fresh) => {
    seedTraining(fresh, server.accounts)
    seedExams(fresh, server.accounts)
  })

  const { rows, typeName, typeNamesOf, organOf, classOf, signupsOf } = createTrainingLookups(store)
  /** Whether a training class has the requested work types. An empty filter matches every class. */
  const matchesWorkTypes = (c: Call, r: Rec) =>
    ['certObjectId', 'eligibleTypeId', 'operTypeId'].every((key) => !c.query(key) || c.query(key) === r[key])

  // ---- notices
  server.on('GET', '/blade-desk/notice/list', (c) => {
    requireApp(c)
    const category = c.query('category') || '1'
    return trainingPageResult(
      c,
      rows('notice')
        .filter((n) => String(n.category) === category)
        .map(({ content: _, ...n }) => n),
    )
  })
  server.on('GET', '/blade-desk/notice/detail', (c) => {
    requireApp(c)
    const notice = store.find('notice', 'id', c.query('id'))
    return notice ? apiResult(notice) : apiRefusal('公告不存在')
  })

  // ---- work types
  const level = (category: number) => (c: Call) => {
    requireApp(c)
    const parentId = c.query('parentId')
    return apiResult(rows('worktype').filter((t) => t.category === category && (!parentId || t.parentId === parentId)))
  }
  server.on('GET', '/api/worktype/getPageList', (c) => {
    requireApp(c)
    const ofCategory = rows('worktype').filter((t) => String(t.category) === (c.query('category') || '1'))
    return trainingPageResult(c, ofCategory, 100)
  })
  server.on('GET', '/api/worktype/getFZDXList', level(1))
  server.on('GET', '/api/worktype/getZYZGList', level(2))
  server.on('GET', '/api/worktype/getCZDWList', level(3))
  server.on('GET', '/api/worktype/getChildList', (c) => {
    requireApp(c)
    return apiResult(rows('worktype').filter((t) => t.parentId === c.query('parentId')))
  })

  // ---- training organisations
  // The home page requests this list without credentials.
  server.on('GET', '/api/ydxy/home/trainOrganList', (c) => {
    const region = c.query('regionId').replace(/(00)+$/, '')
    const found = rows('organ')
      .map((organ) => ({ organ, classes: rows('trainClass').filter((t) => t.trainOrganId === organ.trainOrganId) }))
      .filter(
        ({ organ, classes }) =>
          (!c.query('auditStatus') || c.query('auditStatus') === String(organ.auditStatus)) &&
          organ.name.includes(c.query('trainOrganName')) &&
          organ.regionCode.startsWith(region) &&
          classes.some((t) => matchesWorkTypes(c, t)),
      )
    const best = (classes: Rec[]) => Math.max(...classes.map((t) => Number(t.score)))
    if (c.query('scoreSort') === '1') found.sort((a, b) => best(b.classes) - best(a.classes))
    return trainingPageResult(
      c,
      found.map(({ organ, classes }): TrainOrgan => ({
        trainOrganId: organ.trainOrganId,
        trainOrganName: organ.name,
        trainOrganPhone: organ.phone,
        trainOrganAddress: organ.address,
        trainItem: [...new Set(classes.map((t) => typeName(t.eligibleTypeId)))].join('、'),
      })),
    )
  })
  server.on('GET', '/api/ydxy/home/trainOrganDetail', (c) => {
    const account = requireTrainingUser(c)
    const organ = store.find('organ', 'trainOrganId', c.query('trainOrganId'))
    if (!organ) return apiRefusal('培训机构不存在')
    const signups = signupsOf(account)
    const trainList = rows('trainClass')
      .filter((t) => t.trainOrganId === organ.trainOrganId)
      .map((t): TrainClass => {
        const signup = signups.findLast((s) => s.trainTypeId === t.trainTypeId)
        return {
          trainTypeId: t.trainTypeId,
          trainTypeName: t.trainTypeName,
          score: t.score,
          ...typeNamesOf(t),
          examType: t.examType,
          trainNum: t.others + rows('trainSignup').filter((s) => s.trainTypeId === t.trainTypeId).length,
          trainStatus: signup?.status ?? '',
          trainSignupId: signup?.trainSignupId ?? '',
        }
      })
    const info: TrainOrganInfo = { name: organ.name, address: organ.address, phone: organ.phone, trainList }
    return apiResult(info)
  })

  // ---- sign-ups for trainings
  const certificatesOf = ({ userId }: Account): NationalCertificate[] =>
    rows('certificate')
      .filter((r) => r.userId === userId)
      .map(({ certificateNumber, startDate, reviewTime }, n) => {
        const [beginTime, endTime] = startDate.split('至')
        const certId = `${certificateNumber}-${n + 1}`
        return { certId, firstCertDate: beginTime, nextReplyTime: reviewTime, beginTime, endTime }
      })
  server.on('GET', '/api/ydxy/home/trainSignupMyinfo', (c) => {
    const account = requireTrainingUser(c)
    const { idCard } = account
    const traineeRecord = store.find('temuserinfo', 'userId', account.userId) ?? createTraineeProfile(account)
    const profile: SignupProfile = {
      name: account.name,
      identity: idCard,
      idType: '1',
      gender: Number(idCard[16]) % 2 ? 0 : 1,
      birthday: `${idCard.slice(6, 10)}-${idCard.slice(10, 12)}-${idCard.slice(12, 14)}`,
      age: '',
      personalAvatar: '',
      phone: account.phone,
      companyName: traineeRecord.companyName ?? '',
      companyPhone: traineeRecord.companyPhone ?? '',
      startWorkTime: traineeRecord.startDate ?? '',
      positionYears: traineeRecord.positionYears ?? '',
      qualification: traineeRecord.qualification ?? '',
      technicalTitle: traineeRecord.technicalTitle ?? '',
      major: traineeRecord.major ?? '',
      workMajor: '',
      post: '',
      nation: traineeRecord.nation ?? '',
      remarks: '',
      countryCertificateId: '',
      firstCertificateDate: '',
      reviewDate: '',
      certificateStartDate: '',
      certificateEndDate: '',
      reviewValidDay: 1095,
      certificateValidDay: 2190,
      renewalTypeYear: '',
      ...store.find('signupProfile', 'userId', account.userId)?.profile,
      certificateList: certificatesOf(account),
    }
    return apiResult(profile)
  })
  server.on('GET', '/api/gz/trainSignup/getSignupConfirmInfo', (c) => {
    requireTrainingUser(c)
    const t = store.find('trainClass', 'trainTypeId', c.query('trainTypeId'))
    if (!t) return apiRefusal('培训班不存在')
    const organ = organOf(t)
    const info: SignupConfirmation = {
      name: t.trainTypeName,
      trainOrganName: organ.name,
      ...typeNamesOf(t),
      personNum: t.personNum,
      examType: t.examType,
      examSubject: t.examSubject,
      signupStartDate: t.signupStartDate,
      signupEndDate: t.signupEndDate,
      trainStartDate: t.trainStartDate,
      trainEndDate: t.trainEndDate,
      trainAddress: t.trainAddress,
      contactPhone: organ.phone,
      qualAuditDesc: t.qualAuditDesc,
      certList: t.certList,
      bjInvitationCode: t.bjInvitationCode,
    }
    return apiResult(info)
  })
  server.on('POST', '/api/ydxy/home/submitTrainSignup', (c) => {
    const account = requireTrainingUser(c)
    const { trainTypeId, bjInvitationCode, ...profile } = c.body
    delete profile.certList
    const trainClass = store.find('trainClass', 'trainTypeId', trainTypeId)
    if (!trainClass) return apiRefusal('培训班不存在')
    const byCode = store.find('parameter', 'key', 'BJYQM')?.value !== 'false'
    if (byCode && bjInvitationCode !== trainClass.bjInvitationCode) return apiRefusal('班级邀请码不正确')
    if (signupsOf(account).some((s) => s.trainTypeId === trainTypeId && String(s.status) !== '1'))
      return apiRefusal('您已报名该培训班，请勿重复报名')
    rows('trainSignup').push({
      trainSignupId: createId('signup'),
      userId: account.userId,
      trainTypeId,
      status: 0,
      signupTime: timeFromNow(),
      pf: '',
    })
    store.put('signupProfile', 'userId', { userId: account.userId, profile })
    return apiResult(null, '报名成功')
  })
  server.on('POST', '/api/pxjg/student/returnTrainSignup', (c) => {
    const account = requireTrainingUser(c)
    const signup = signupsOf(account).find((s) => s.trainSignupId === c.query('trainSignupId'))
    if (!signup) return apiRefusal('报名记录不存在')
    if (String(signup.status) !== '0') return apiRefusal('该报名已审核，不能撤回')
    store.drop('trainSignup', 'trainSignupId', signup.trainSignupId)
    return apiResult(null, '撤回成功')
  })
  server.on('GET', '/api/ydxy/train/trainList', (c) => {
    const account = requireTrainingUser(c)
    const region = c.query('regionId').replace(/(00)+$/, '')
    const found = signupsOf(account)
      .map((s) => ({ s, t: classOf(s) }))
      .filter(({ t }) => matchesWorkTypes(c, t) && String(organOf(t).regionCode).startsWith(region))
      .sort((a, b) => b.s.signupTime.localeCompare(a.s.signupTime))
      .map(({ s, t }): TrainSignup => {
        const next = (table: string) => rows(table).filter((r) => r.trainTypeId === s.trainTypeId && !isCourseOver(r))
        const isBooked = (course: Rec) =>
          rows('booking').some((b) => b.userId === account.userId && b.courseId === course.id)
        const [theory, practical] = [next('theoryClass')[0], next('course').find(isBooked)]
        return {
          trainSignupId: s.trainSignupId,
          trainTypeId: s.trainTypeId,
          trainTypeName: t.trainTypeName,
          trainOrganName: organOf(t).name,
          ...typeNamesOf(t),
          examSubject: t.examSubject,
          examType: t.examType,
          signupTime: s.signupTime,
          status: s.status,
          theoryTrainTimeText: theory ? formatClassTime(theory) : '',
          operTrainTimeText: practical ? formatClassTime(practical) : '',
          pf: s.pf,
        }
      })
    return trainingPageResult(c, found)
  })
  server.on('POST', '/api/ydxy/train/setTrainScore', (c) => {
    const account = requireTrainingUser(c)
    const signup = signupsOf(account).findLast((s) => s.trainTypeId === c.body.trainTypeId)
    const score = Number(c.body.score)
    if (!signup || !(score > 0 && score <= 5)) return apiRefusal('评价失败')
    Object.assign(signup, { pf: String(score), evaluation: String(c.body.evaluation ?? '') })
    return apiResult(null)
  })
}

export default training
