/* An examiner's tasks, clock-ins and marking sheets. */
import type { ArrangeExaminer, AssumedPaths, MarkingSheet } from '../../src/common/training/assumedTraining'
import { timeFromNow } from '../clock'
import { apiRefusal, apiResult, requireTrainingUser } from '../reply'
import { markingItemsOfSubject, seedExaminees } from '../seed/examinees'
import { trainingPageResult } from '../trainingData'
import type { Account, Call, Family } from '../types'

const path: Pick<AssumedPaths, 'arrangements' | 'examinees' | 'markingSheet' | 'saveMarkingSheet'> = {
  arrangements: '/ksjg/arrangeexaminer/list',
  examinees: '/ksjg/arrangeexaminer/examineeList',
  markingSheet: '/ksjg/arrangeexaminer/markingSheet',
  saveMarkingSheet: '/ksjg/arrangeexaminer/saveMarkingSheet',
}

const examiner: Family = (server) => {
  const { store } = server
  server.seed((fresh) => seedExaminees(fresh, server.accounts))

  // ---- tasks of an examiner
  const tasks = (account: Account) => store.rows('arrangeexaminer').filter((r) => r.userId === account.userId)
  // Searches only the caller's own tasks, so an id of another examiner's task gives undefined,
  // exactly like an id that does not exist. The handlers then answer both cases with the same
  // refusal.
  const task = (c: Call, id: unknown) =>
    tasks(requireTrainingUser(c)).find((r) => r.id === id) as ArrangeExaminer | undefined
  const unknownTask = () => apiRefusal('考评安排不存在')

  server.on('GET', path.arrangements, (c) => {
    const status = c.query('status')
    // An empty status lists every task. The stored value is compared as text because the query is
    // text. The filter also makes a new array, so the sort below does not reorder the store.
    const found = tasks(requireTrainingUser(c)).filter((r) => !status || String(r.status) === status)
    return trainingPageResult(
      c,
      found.sort((a, b) => a.startTime.localeCompare(b.startTime)),
    )
  })
  server.on('GET', '/ksjg/arrangeexaminer/detail', (c) => {
    const found = task(c, c.query('id'))
    return found ? apiResult(found) : unknownTask()
  })
  server.on('POST', '/ksjg/arrangeexaminer/update', (c) => {
    const found = task(c, c.body.id)
    if (!found) return unknownTask()
    // The client sends the whole record. Only these fields may change: the examiner accepts or refuses the task, clocks
    // in and clocks out.
    const { status, startLongitude, startLatitude, endLongitude, endLatitude } = c.body
    // A task can be decided once, while its status is still 0. The value is stored as a number,
    // whether the client sent 1 or "1".
    if (String(found.status) === '0' && ['1', '2'].includes(String(status))) {
      found.status = Number(status)
      return apiResult(null, found.status === 1 ? '已接受考评任务' : '已拒绝考评任务')
    }
    if (String(found.status) !== '1') return apiRefusal('该任务已处理')
    // The stored clock times choose the step, not the coordinates alone. The client sends the
    // whole record, so a clock-out call carries the start position as well; because
    // startClockInTime is already set, it goes on to the second branch. The times come from the
    // server, and a third attempt is refused.
    if (startLongitude && !found.startClockInTime)
      Object.assign(found, { startLongitude, startLatitude, startClockInTime: timeFromNow() })
    else if (endLongitude && found.startClockInTime && !found.endClockInTime)
      Object.assign(found, { endLongitude, endLatitude, endClockInTime: timeFromNow() })
    else return apiRefusal('您已签到，请勿重复签到')
    return apiResult(null, '签到成功')
  })

  // ---- examinees and their marking sheets
  server.on('GET', path.examinees, (c) => {
    const found = task(c, c.query('arrangeId'))
    if (!found) return unknownTask()
    // An empty score means not yet marked. A score of 0 is a real result, so that examinee belongs
    // to the scored list.
    const scored = c.query('scored') === '1'
    return trainingPageResult(
      c,
      store.rows('examinee').filter((e) => e.arrangeId === found.id && (e.score !== '') === scored),
    )
  })
  // Finds an examinee only if the examinee's arrangement is a task of the calling examiner. Both
  // sheet handlers go through this check.
  const examinee = (c: Call, id: unknown) => {
    const found = store.find('examinee', 'id', id)
    return found && task(c, found.arrangeId) ? found : undefined
  }
  server.on('GET', path.markingSheet, (c) => {
    const found = examinee(c, c.query('id'))
    if (!found) return apiRefusal('考生不存在')
    const { id, name, admissionNum, subjectName } = found
    // Starts from an unmarked sheet with 100 points. A saved sheet is spread last, so its values
    // replace these defaults; without one, the spread adds nothing.
    const sheet: MarkingSheet = {
      id,
      name,
      admissionNum,
      subjectName,
      items: markingItemsOfSubject(subjectName),
      missed: [],
      score: 100,
      seconds: 0,
      examinerSignature: '',
      examineeSignature: '',
      savedTime: '',
      ...store.find('markingSheet', 'id', id),
    }
    return apiResult(sheet)
  })
  server.on('POST', path.saveMarkingSheet, (c) => {
    const account = requireTrainingUser(c)
    const found = examinee(c, c.body.id)
    if (!found) return apiRefusal('考生不存在')
    if (found.score !== '') return apiRefusal('该考生本科目已考评，不能重复提交')
    const { id, missed, seconds, examinerSignature, examineeSignature } = c.body
    // The face check must have been made by this same examiner, for the identity card number of
    // this examinee.
    const checked = store.rows('faceCheck').some((f) => f.by === account.userId && f.idCard === found.idCard)
    if (!checked) return apiRefusal('请先对考生进行人脸识别')
    if (![examinerSignature, examineeSignature].every((s) => /^data:image\//.test(s ?? '')))
      return apiRefusal('请先完成签字')
    // Ids in `missed` that are not items of the subject have no effect. Without a `missed` list
    // nothing is lost and the score stays 100.
    const lost = markingItemsOfSubject(found.subjectName).filter((item) => missed?.includes(item.id))
    // One missed veto item gives 0, whatever the other items are worth. Otherwise the points are
    // subtracted: missing items of 10 and 5 points gives 85. The result never falls below 0.
    const score = lost.some((i) => i.veto)
      ? 0
      : Math.max(0, 100 - lost.reduce((sum, item) => sum + Number(item.points), 0))
    // Setting the score moves the examinee to the scored list and makes the check above refuse a
    // second submission.
    found.score = score
    store
      .rows('markingSheet')
      .push({ id, missed, seconds, score, examinerSignature, examineeSignature, savedTime: timeFromNow() })
    return apiResult(null, '提交成功')
  })
}

export default examiner
