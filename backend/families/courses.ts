/* Courses, theory classes and clock-ins of trainees. */
import type { AssumedPaths, ClockInRecord, TheoryClass } from '../../src/common/training/assumedTraining'
import type { OperTrain } from '../../src/common/training/trainingRecords'
import { parseTime, timeFromNow } from '../clock'
import { apiRefusal, apiResult, requireTrainingUser } from '../reply'
import type { Rec } from '../store'
import { createId, isCourseOver, trainingPageResult, formatClassTime, createTrainingLookups } from '../trainingData'
import type { Account, Call, Family } from '../types'

const theoryList: AssumedPaths['theoryTrainList'] = '/api/ydxy/train/theoryTrainList'
const theoryDetail: AssumedPaths['theoryTrainDetail'] = '/api/ydxy/train/theoryTrainDetail'

const courses: Family = (server) => {
  const { store } = server
  const { rows, typeNamesOf, organOf, classOf, signupsOf } = createTrainingLookups(store)

  // ---- practical courses
  const bookingsOf = (account: Account) => rows('booking').filter((b) => b.userId === account.userId)
  const courseOf = (course: Rec, status?: string): OperTrain => {
    const t = classOf(course)
    const reserveNum = course.taken + rows('booking').filter((b) => b.courseId === course.id).length
    return {
      id: course.id,
      name: course.name,
      trainOrganName: organOf(t).name,
      ...typeNamesOf(t),
      examType: t.examType,
      content: course.content,
      hours: course.hours,
      timeText: formatClassTime(course),
      spaceStartTime: course.startTime,
      address: course.address,
      peopleNum: course.peopleNum,
      reserveNum,
      surplusNum: Math.max(0, course.peopleNum - reserveNum),
      teacherName: course.teacherName,
      teacherPicturePath: course.teacherPicturePath,
      requirement: course.requirement,
      ...(status === undefined ? {} : { status }),
    }
  }
  /**
   * Returns the type ids of the trainee's trainings that are under way or completed. If the query contains the id of a
   * sign-up, leaves out the trainings of other sign-ups.
   */
  const trainings = (c: Call, account: Account) => {
    const requestedId = c.query('trainSignupId')
    return signupsOf(account)
      .filter((s) => (requestedId ? s.trainSignupId === requestedId : true) && ['3', '4'].includes(String(s.status)))
      .map((s) => s.trainTypeId)
  }
  const courseList = (fits: (course: Rec, booking?: Rec) => boolean) => (c: Call) => {
    const account = requireTrainingUser(c)
    const [trainingIds, bookings] = [trainings(c, account), bookingsOf(account)]
    const found = rows('course')
      .map((course) => ({ course, booking: bookings.find((b) => b.courseId === course.id) }))
      .filter(({ course, booking }) => trainingIds.includes(course.trainTypeId) && fits(course, booking))
      .sort((a, b) => a.course.startTime.localeCompare(b.course.startTime))
    return trainingPageResult(
      c,
      found.map(({ course, booking }) => courseOf(course, booking && (booking.clockInTime ? '1' : '0'))),
    )
  }
  server.on(
    'GET',
    '/api/ydxy/train/operTrainList',
    courseList((course, booking) => !booking && parseTime(course.startTime) > Date.now()),
  )
  server.on(
    'GET',
    '/api/ydxy/train/operTrainReserveList',
    courseList((course, booking) => !!booking && !isCourseOver(course)),
  )
  server.on(
    'GET',
    '/api/ydxy/train/operTrainEndList',
    courseList((course, booking) => !!booking && isCourseOver(course)),
  )
  server.on('GET', '/api/ydxy/train/operTrainDetail', (c) => {
    requireTrainingUser(c)
    const course = store.find('course', 'id', c.query('id'))
    return course ? apiResult(courseOf(course)) : apiRefusal('课程不存在')
  })
  server.on('POST', '/api/ydxy/train/reserveOperTrain', (c) => {
    const account = requireTrainingUser(c)
    const course = store.find('course', 'id', c.body.operTrainId)
    if (!course) return apiRefusal('课程不存在')
    if (bookingsOf(account).some((b) => b.courseId === course.id)) return apiRefusal('您已预约该课程')
    if (parseTime(course.startTime) < Date.now()) return apiRefusal('课程已开始，不能预约')
    if (!courseOf(course).surplusNum) return apiRefusal('课程名额已满')
    const booking = { userId: account.userId, courseId: course.id, clockInTime: '', clockInAddress: '' }
    rows('booking').push({ operReserveId: createId('reserve'), ...booking })
    return apiResult(null, '预约成功')
  })

  // ---- clock-ins, theory classes, and completed hours
  const record = (operReserveId: string, of: Rec, done?: Rec): ClockInRecord => ({
    operReserveId,
    name: of.name,
    address: of.address,
    longitude: of.longitude,
    latitude: of.latitude,
    startTime: of.startTime,
    endTime: of.endTime,
    clockInTime: done?.clockInTime ?? '',
    clockInAddress: done?.clockInAddress ?? '',
  })
  const tooEarlyOrTwice = (of: Rec, done?: Rec) => {
    if (done?.clockInTime) return apiRefusal('您已签到，请勿重复签到')
    return parseTime(of.startTime) > Date.now() ? apiRefusal('课程未开始，不能签到') : undefined
  }

  // Some pages request a booking by its own id, others by the id of its course.
  const bookingBy = (account: Account, id: string) =>
    bookingsOf(account).find((b) => b.operReserveId === id || b.courseId === id)
  server.on('GET', '/api/ydxy/train/operTrainClockInData', (c) => {
    const booking = bookingBy(requireTrainingUser(c), c.query('id'))
    const course = booking && store.find('course', 'id', booking.courseId)
    return course ? apiResult(record(booking.operReserveId, course, booking)) : apiRefusal('您未预约该课程')
  })
  server.on('POST', '/api/ydxy/train/clockInOperTrain', (c) => {
    const booking = bookingBy(requireTrainingUser(c), c.query('operReserveId'))
    const course = booking && store.find('course', 'id', booking.courseId)
    if (!course) return apiRefusal('您未预约该课程')
    const refused = tooEarlyOrTwice(course, booking)
    if (refused) return refused
    Object.assign(booking, { clockInTime: timeFromNow(), clockInAddress: c.query('clockInAddress') })
    return apiResult(null, '签到成功')
  })

  const theoryDone = (account: Account, id: string) =>
    rows('theoryClockIn').find((r) => r.userId === account.userId && r.id === id)
  const theoryOf = (account: Account, t: Rec): TheoryClass => ({
    id: t.id,
    trainSignupId: signupsOf(account).findLast((s) => s.trainTypeId === t.trainTypeId)?.trainSignupId ?? '',
    name: t.name,
    trainOrganName: organOf(classOf(t)).name,
    startTime: t.startTime,
    endTime: t.endTime,
    hours: t.hours,
    address: t.address,
    teacherName: t.teacherName,
    teacherPicturePath: t.teacherPicturePath,
    clockInTime: theoryDone(account, t.id)?.clockInTime ?? '',
  })
  const myTheory = (account: Account, id: string) =>
    rows('theoryClass').find((t) => t.id === id && signupsOf(account).some((s) => s.trainTypeId === t.trainTypeId))
  server.on('GET', theoryList, (c) => {
    const account = requireTrainingUser(c)
    const trainingIds = trainings(c, account)
    const found = rows('theoryClass').filter((t) => trainingIds.includes(t.trainTypeId))
    return trainingPageResult(
      c,
      found.map((t) => theoryOf(account, t)),
    )
  })
  server.on('GET', theoryDetail, (c) => {
    const account = requireTrainingUser(c)
    const t = myTheory(account, c.query('id'))
    return t ? apiResult(theoryOf(account, t)) : apiRefusal('课程不存在')
  })
  server.on('GET', '/api/ydxy/train/getTheoryTrainClockInData', (c) => {
    const account = requireTrainingUser(c)
    const t = myTheory(account, c.query('id'))
    return t ? apiResult(record(t.id, t, theoryDone(account, t.id))) : apiRefusal('课程不存在')
  })
  server.on('POST', '/api/ydxy/train/clockInTheoryTrain', (c) => {
    const account = requireTrainingUser(c)
    const t = myTheory(account, c.query('id'))
    if (!t) return apiRefusal('课程不存在')
    const refused = tooEarlyOrTwice(t, theoryDone(account, t.id))
    if (refused) return refused
    const done = {
      id: t.id,
      userId: account.userId,
      clockInTime: timeFromNow(),
      clockInAddress: c.query('clockInAddress'),
    }
    rows('theoryClockIn').push(done)
    return apiResult(null, '签到成功')
  })
  server.on('GET', '/api/ydxy/train/getCumulativeHours', (c) => {
    const account = requireTrainingUser(c)
    const hours = [
      ...bookingsOf(account)
        .filter((b) => b.clockInTime)
        .map((b) => store.find('course', 'id', b.courseId)?.hours),
      ...rows('theoryClockIn')
        .filter((r) => r.userId === account.userId)
        .map((r) => store.find('theoryClass', 'id', r.id)?.hours),
    ]
    return apiResult({ sumHours: hours.reduce((sum, h) => sum + Number(h ?? 0), 0) })
  })
}

export default courses
