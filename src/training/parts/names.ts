/* Names of the codes in training records. The same code reads differently from place to place, hence one table each. */
import type { ExamineSignup, TrainClass } from '@/common/training/trainingRecords'
import type { CardLine } from '@/components/list/RowCard.vue'
import { sameCode } from '@/common/script/sameCode'

type Names = Record<string, string>

/** Classes of an organisation. */
export const classKinds: Names = { 0: '初训', 1: '复训', 2: '换证' }
/** Sign-ups and examinations. */
export const examKinds: Names = { 0: '初考', 2: '换证' }
/** Results. */
export const resultKinds: Names = { 0: '初考', 1: '补考', 2: '换证' }

export const subjects: Names = { 0: '理论', 1: '实操', 2: '理论+实操' }
export const signupStates: Names = { 0: '待审核', 1: '审核不通过', 2: '待缴费', 3: '培训中', 4: '已达标' }
export const examStates: Names = {
  0: '未审核',
  1: '审核中',
  2: '审核通过',
  3: '审核不通过',
  4: '未缴费',
  5: '已缴费',
  6: '已出分',
  7: '制证中',
  8: '已制证',
  9: '已领取',
  10: '制证未通过',
  11: '补考中',
}

/** Whether one can sign up: not while an earlier sign-up stands. */
export const isOpenExam = ({ auditstatus }: Pick<ExamineSignup, 'auditstatus'>) =>
  sameCode(auditstatus, '') || isOneOf(auditstatus, 0)
export const isOpenClass = ({ trainStatus }: Pick<TrainClass, 'trainStatus'>) =>
  sameCode(trainStatus, '') || isOneOf(trainStatus, -1, 1)

/** Red: refused. Amber: something is owed. Green: reached. Blue: under way. */
export function signupColour(code: unknown): string {
  if (isOneOf(code, 1)) return 'var(--bad)'
  if (isOneOf(code, 2)) return 'var(--warn)'
  return isOneOf(code, 4) ? 'var(--good)' : 'var(--brand-deep)'
}
export function examColour(code: unknown): string {
  if (isOneOf(code, 3, 10)) return 'var(--bad)'
  if (isOneOf(code, 4, 11)) return 'var(--warn)'
  return isOneOf(code, 2, 5, 8, 9) ? 'var(--good)' : 'var(--brand-deep)'
}

export const results: Names = {
  1: '合格',
  2: '不合格',
  3: '作弊',
  4: '缺考',
  5: '人脸识别不通过',
  6: '自己结束了考试',
  7: '强制交卷',
}

/** '' for an absent code and for one without a name. */
export const nameOf = (names: Names, code: unknown): string => names[String(code ?? '')] ?? ''

export const isOneOf = (code: unknown, ...codes: number[]): boolean => codes.some((c) => sameCode(c, code))

/** '' where no amount is known. */
export const money = (amount: unknown): string => (sameCode(amount, '') ? '' : `￥${String(amount)}`)

/** Lines of a card from label and text. */
export const linesOf = (texts: Record<string, unknown>): CardLine[] =>
  Object.entries(texts).map(([label, text]) => ({ label, text }))

/** Items that travel in one text, separated by '；'. */
export const itemsOf = (text: string | null | undefined): string[] => (text ? text.split('；') : [])
