/* The tasks of the demo examiner, and the examinees of the examination that is under way. */
import type { ArrangeExaminer, Examinee, MarkingItem } from '../../src/common/training/assumedTraining'
import { DAY_MS, HOUR_MS, MINUTE_MS, wholeMinuteFromNow } from '../clock'
import type { Store } from '../store'
import type { Account } from '../types'

/**
 * The ids restart at "1" in each subject, so an id identifies an item only together with its
 * subject. Rows without a third value get `veto` 0.
 */
const items: Record<string, MarkingItem[]> = Object.fromEntries(
  Object.entries({
    安全用具使用: [
      ['未检查绝缘手套、绝缘鞋的试验日期和外观', 20],
      ['未检查验电器，或未在有电处试验', 20],
      ['工具选择错误', 15],
      ['操作顺序颠倒', 15],
      ['未按要求回答安全用具的用途', 10],
      ['操作结束未清理现场', 10],
      ['带电操作，或操作中触及带电部位', 100, 1],
    ],
    作业现场应急处置: [
      ['未先切断电源', 30],
      ['未检查伤者意识和呼吸', 20],
      ['按压位置或深度不正确', 20],
      ['按压与人工呼吸的比例不正确', 15],
      ['未呼救', 10],
      ['直接用手拉触电者', 100, 1],
    ],
  }).map(([subject, rows]) => [
    subject,
    rows.map(([text, points, veto = 0], n) => ({ id: `${n + 1}`, text: String(text), points, veto })),
  ]),
)
/**
 * A subject without items gives an empty list instead of an error.
 */
export const markingItemsOfSubject = (subject: string) => items[subject] ?? []

/**
 * Does nothing without an account with the role "pky". The second examiner has a different role
 * text and gets no tasks.
 */
export function seedExaminees(store: Store, accounts: Account[]): void {
  const examiner = accounts.find((a) => a.role === 'pky')
  if (!examiner) return
  const site = { address: '成都市高新区天府大道北段12号', longitude: 104.0657, latitude: 30.6594 }
  // Two tasks that the examiner can accept or refuse, and an accepted task whose examination is under way.
  for (const [n, start] of [2 * DAY_MS, 3 * DAY_MS, -10 * MINUTE_MS].entries()) {
    // The third start lies ten minutes back, so that task gets status 1 and ends in 3 hours and 50
    // minutes. The two future ones get status 0.
    const arrangement: ArrangeExaminer = {
      id: `arrange-${n + 1}`,
      name: `低压电工作业实操考试（第${n + 1}场）`,
      ...site,
      startTime: wholeMinuteFromNow(start),
      endTime: wholeMinuteFromNow(start + 4 * HOUR_MS),
      status: start < 0 ? 1 : 0,
      startLongitude: '',
      startLatitude: '',
      endLongitude: '',
      endLatitude: '',
      startClockInTime: '',
      endClockInTime: '',
    }
    store.rows('arrangeexaminer').push({ userId: examiner.userId, ...arrangement })
  }
  // The two accounts must exist, because their names and ID numbers are read right away.
  const accountOf = (account: string) => accounts.find((a) => a.account === account)!
  const people: [name: string, idCard: string, stateText?: string][] = [
    [accountOf('xueyuan').name, accountOf('xueyuan').idCard],
    [accountOf('bupipei').name, accountOf('bupipei').idCard],
    ['何静', '510114199002176528'],
    ['罗建军', '510115198511053319', '理论考试未通过'],
    ['唐雪梅', '510116199608124427'],
  ]
  // Five people with two subjects each make ten rows.
  for (const [n, [name, idCard, stateText = '可考评']] of people.entries())
    for (const subjectName of Object.keys(items)) {
      // The id contains the length of the subject name, such as "sheet-1-6" and "sheet-1-8".
      // Subjects therefore need names of different lengths.
      const examinee: Examinee = {
        id: `sheet-${n + 1}-${subjectName.length}`,
        name,
        idCard,
        admissionNum: `5101240${1001 + n}`,
        subjectName,
        stateText,
        eligible: stateText === '可考评' ? 1 : 0,
        score: '',
      }
      // "arrange-3" is the id of the running task above, so it depends on the order of the start
      // times.
      store.rows('examinee').push({ arrangeId: 'arrange-3', ...examinee })
    }
}
