/* Functions that find related records of the training side, such as the training to which a course belongs. */
import { parseTime } from './clock'
import { apiResult, trainingPage } from './reply'
import type { Rec, Store } from './store'
import type { Account, Call } from './types'

export function createTrainingLookups(store: Store) {
  const rows = (table: string) => store.rows(table)
  const typeName = (id: string): string => store.find('worktype', 'id', id)?.name ?? ''
  return {
    rows,
    typeName,
    typeNamesOf: (r: Rec) => ({
      certObjectName: typeName(r.certObjectId),
      eligibleTypeName: typeName(r.eligibleTypeId),
      operTypeName: typeName(r.operTypeId),
    }),
    organOf: (trainClass: Rec): Rec => store.find('organ', 'trainOrganId', trainClass.trainOrganId) ?? {},
    /** The training to which a sign-up, a course or a theory class belongs. */
    classOf: (r: Rec): Rec => store.find('trainClass', 'trainTypeId', r.trainTypeId) ?? {},
    signupsOf: (account: Account) => rows('trainSignup').filter((s) => s.userId === account.userId),
  }
}

export const createId = (kind: string) => `${kind}-${Date.now().toString(36)}${Math.random().toString(36).slice(2, 6)}`

/** Returns a response with the requested page of the list. */
export const trainingPageResult = (c: Call, rows: unknown[], size = 10) =>
  apiResult(trainingPage(rows, c.query('current'), c.query('size') || size))

export const isCourseOver = (course: Rec) => parseTime(course.endTime) < Date.now()

/** Formats the time of a class, for example "5月1日 09:00-12:00". */
export const formatClassTime = ({ startTime, endTime }: Rec) =>
  `${Number(startTime.slice(5, 7))}月${Number(startTime.slice(8, 10))}日 ${startTime.slice(11, 16)}-${endTime.slice(11, 16)}`
