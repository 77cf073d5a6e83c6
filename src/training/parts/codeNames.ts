/*
 * Names for the codes in training records. The same code can have different names in different types of records, so
 * each type has its own table.
 */
import type { ExamineSignup, TrainClass } from '@/common/training/trainingRecords'
import type { CardLine } from '@/components/list/RowCard.vue'
import { isSameCode } from '@/common/script/sameCode'

type Names = Record<string, string>

/** `examType` of the classes of a training organisation. */
export const classExamTypeNames: Names = { 0: '初训', 1: '复训', 2: '换证' }
/** `examType` of sign-ups and examinations. */
export const signupExamTypeNames: Names = { 0: '初考', 2: '换证' }
/** `examType` of examination results. */
export const resultExamTypeNames: Names = { 0: '初考', 1: '补考', 2: '换证' }

export const subjectNames: Names = { 0: '理论', 1: '实操', 2: '理论+实操' }
export const signupStateNames: Names = { 0: '待审核', 1: '审核不通过', 2: '待缴费', 3: '培训中', 4: '已达标' }
export const examStateNames: Names = {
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

/**
 * Whether the trainee can sign up for an examination. A missing `auditstatus` or 0 counts as no sign-up. Any other
 * status means that the trainee has signed up. They can't sign up again, even if that sign-up was refused.
 */
export const canSignUpForExam = ({ auditstatus }: Pick<ExamineSignup, 'auditstatus'>) =>
  isSameCode(auditstatus, '') || isCodeOneOf(auditstatus, 0)
export const canSignUpForClass = ({ trainStatus }: Pick<TrainClass, 'trainStatus'>) =>
  isSameCode(trainStatus, '') || isCodeOneOf(trainStatus, -1, 1)

/** Colour of a sign-up's status. Red: refused. Amber: the trainee has to act. Green: completed. Blue: in progress. */
export function signupStateColour(code: unknown): string {
  if (isCodeOneOf(code, 1)) return 'var(--bad)'
  if (isCodeOneOf(code, 2)) return 'var(--warn)'
  return isCodeOneOf(code, 4) ? 'var(--good)' : 'var(--brand-deep)'
}
export function examStateColour(code: unknown): string {
  if (isCodeOneOf(code, 3, 10)) return 'var(--bad)'
  if (isCodeOneOf(code, 4, 11)) return 'var(--warn)'
  return isCodeOneOf(code, 2, 5, 8, 9) ? 'var(--good)' : 'var(--brand-deep)'
}

export const examResultNames: Names = {
  1: '合格',
  2: '不合格',
  3: '作弊',
  4: '缺考',
  5: '人脸识别不通过',
  6: '自己结束了考试',
  7: '强制交卷',
}

/** Name of a code; '' for a missing or an unknown code. */
export const nameOfCode = (names: Names, code: unknown): string => names[String(code ?? '')] ?? ''

export const isCodeOneOf = (code: unknown, ...codes: number[]): boolean => codes.some((c) => isSameCode(c, code))

/** Text for a number and the words around it; '' if the server has left the number out. */
export const numberText = (before: string, number: unknown, after = ''): string =>
  isSameCode(number, '') ? '' : `${before}${String(number)}${after}`
export const moneyText = (amount: unknown): string => numberText('￥', amount)

/** Converts an object with labels as keys to the lines of a card. */
export const cardLinesOf = (texts: Record<string, unknown>): CardLine[] =>
  Object.entries(texts).map(([label, text]) => ({ label, text }))

/** Splits a text from the server that holds several items, separated by '；'. */
export const splitItems = (text: string | null | undefined): string[] => (text ? text.split('；') : [])
