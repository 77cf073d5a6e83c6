/* Examinations that are open for sign-up, and the examinations, certificates and results of the first demo trainee. */
import type { CertificateRecord, Transcript } from '../../src/common/training/trainingRecords'
import { DAY_MS, timeOnDay, dayFromNow } from '../clock'
import type { Rec, Store } from '../store'
import type { Account } from '../types'

/**
 * The `examType` of the examination that follows a class: 2 (renewal of a certificate) after a retraining, otherwise 0
 * (first examination).
 */
const examTypeAfter = ({ examType }: Rec) => (examType ? 2 : 0)

/**
 * Run this after the tables `trainClass` and `organ` are filled. The list of states below needs at
 * least twelve classes, because each state takes the class at its own position.
 */
export function seedExams(store: Store, accounts: Account[]): void {
  const fill = (table: string, rows: Rec[]) => store.rows(table).push(...rows)
  const classes = store.rows('trainClass')
  // The offers cut the region name out of the address, so the organ of each of the first 23
  // classes must exist and have one.
  const organ = (c: Rec) => store.find('organ', 'trainOrganId', c.trainOrganId) ?? {}

  // Subject 0 has no practical part: no practical hours, and a charge of 56. Otherwise the charge
  // is 206, the sum of the two separate fees of 56 and 150 in the `examine` rows. The fifth offer
  // is closed.
  fill(
    'examOffer',
    classes.slice(0, 23).map((c, n) => ({
      id: `offer-${n + 1}`,
      name: `第${n + 1}期${c.trainTypeName.replace(/班$/, '')}考试`,
      regionCode: organ(c).regionCode,
      examRegionName: organ(c).address.slice(0, 3),
      examOrganName: `${organ(c).address.slice(0, 3)}安全生产考试中心`,
      certObjectId: c.certObjectId,
      eligibleTypeId: c.eligibleTypeId,
      operTypeId: c.operTypeId,
      examType: examTypeAfter(c),
      examSubject: c.examSubject,
      theoryHours: 32,
      operHours: c.examSubject === 0 ? 0 : 16,
      examCharge: c.examSubject === 0 ? 56 : 206,
      trainTypeId: c.trainTypeId,
      trainOrganId: c.trainOrganId,
      examCondition: '报名满30人开考',
      requirement: '完成规定学时；无作弊记录；体检合格',
      closed: n === 4,
    })),
  )

  // The first account with the role "xy" gets all records below. Without one, the offers above
  // still exist.
  const trainee = accounts.find((a) => a.role === 'xy')
  if (!trainee) return
  // One examination in each state, in the order of the list. The first one waits for the payment of its fee (4).
  const states = [4, 5, 6, 0, 1, 2, 3, 7, 8, 9, 10, 11]
  fill(
    'examine',
    states.map((auditstatus, n) => {
      // Days from today. The first six examinations are 6 to 11 days ahead, and the others lie
      // back in steps of 20 days, from 120 to 220.
      const c = classes[n]
      const start = n < 6 ? 6 + n : -20 * n
      // The fields follow from the state. State 4 has paid nothing, state 5 has paid the first fee
      // and has an `llExamArrangeid`, and from state 7 both fees are paid. A theory score appears
      // from state 6: 62 in state 11, otherwise 88.
      const scored = auditstatus >= 6
      return {
        examineId: `examine-${n + 1}`,
        userId: trainee.userId,
        studentId: `student-${n + 1}`,
        examplanName: `${dayFromNow(start * DAY_MS).slice(0, 4)}年第${n + 1}期${c.trainTypeName.replace(/班$/, '')}考试`,
        certObjectId: c.certObjectId,
        eligibleTypeId: c.eligibleTypeId,
        operTypeId: c.operTypeId,
        examType: examTypeAfter(c),
        examSubject: c.examSubject,
        examTheoryTime: timeOnDay(start, 9),
        examTheoryEndTime: timeOnDay(start, 11),
        examTheoryAddress: '成都市安全生产考试中心 第一机房',
        examOperTime: c.examSubject === 0 ? '' : timeOnDay(start + 1, 14),
        examOperEndTime: c.examSubject === 0 ? '' : timeOnDay(start + 1, 17),
        examOperAddress: c.examSubject === 0 ? '' : '成都市安全生产考试中心 实操考场B',
        auditstatus,
        auditReason: auditstatus === 3 ? '照片不清晰，请重新提交' : '',
        llexamCharge: 56,
        scexamCharge: 150,
        llPayStatus: auditstatus >= 5 ? '1' : '0',
        scPayStatus: auditstatus >= 7 ? '1' : '0',
        entrustPay: 0,
        theoryScore: scored ? (auditstatus === 11 ? 62 : 88) : '',
        theoryMakeupScore: '',
        llExamArrangeid: auditstatus >= 5 ? `arrange-ll-${n + 1}` : '',
      }
    }),
  )

  // `from` is the start in days from today. With -500, the review is due in 595 days and the
  // validity ends in 1690 days. Years count as 365 days, so leap days move the dates a little. The
  // number comes from the ID card, so both certificates have the same one.
  const certificate = (n: number, object: string, type: string, from: number): CertificateRecord & Rec => ({
    id: `certificate-${n}`,
    userId: trainee.userId,
    certificateObjectName: object,
    operTypeName: type,
    certificateNumber: `T${trainee.idCard}`,
    startDate: `${dayFromNow(from * DAY_MS)}至${dayFromNow((from + 6 * 365) * DAY_MS)}`,
    reviewTime: dayFromNow((from + 3 * 365) * DAY_MS),
  })
  fill('certificate', [
    certificate(1, '特种作业人员', '低压电工作业', -500),
    certificate(2, '特种作业人员', '熔化焊接与热切割作业', -900),
  ])

  // An empty text stands for a score that doesn't exist, which is why the scores are `unknown`
  // here and cast below.
  const results: [plan: string, type: number, theory: unknown, again: unknown, practice: unknown, result: number][] = [
    ['低压电工作业初训考试', 0, 72, 85, 90, 1],
    ['熔化焊接与热切割作业换证考试', 2, 91, '', 86, 1],
    ['登高架设作业初训考试', 0, 58, '', '', 2],
    ['高压电工作业初训考试', 1, 66, 79, 81, 2],
    ['制冷与空调作业换证考试', 2, '', '', '', 4],
    ['防爆电气作业初训考试', 0, 45, '', '', 7],
    ['尾矿作业换证考试', 2, 60, '', 55, 2],
  ]
  // The seven results appear twice, to make a list of 14 rows. `n` runs through both copies: the
  // first seven get the spring prefix and the others the autumn prefix, and the admission numbers
  // stay unique.
  fill(
    'transcript',
    [...results, ...results].map(
      ([plan, examType, theoryScore, again, operateScore, examResult], n): Transcript & Rec => ({
        userId: trainee.userId,
        examplanName: `${n < results.length ? '春季' : '秋季'}${plan}`,
        examPeoplename: trainee.name,
        admissionNum: `5101${String(20240101 + n)}`,
        examType,
        theoryScore: theoryScore as number,
        theoryMakeupScore: again as number,
        operateScore: operateScore as number,
        operateMakeupScore: '',
        examResult,
      }),
    ),
  )
}
