/*
 * Addresses and fields of the training back-end that we chose ourselves, because its description leaves them open.
 * A real deployment is matched here and nowhere else; the stand-in server imports the same types.
 */
import type { Code } from './trainingRecords'

export const assumedPaths = {
  /** GET current, size, trainSignupId ('' = all sign-ups) -> page of TheoryClass */
  theoryTrainList: '/api/ydxy/train/theoryTrainList',
  /** GET id -> TheoryClass */
  theoryTrainDetail: '/api/ydxy/train/theoryTrainDetail',
} as const
/** The stand-in, which imports types only, spells the addresses again under this type. */
export type AssumedPaths = typeof assumedPaths

/** Query key `category` of the notice list. */
export type NoticeCategory = 1 /* trainees */ | 2 /* examiners */

/** One theory class of a training that the trainee signed up for. */
export interface TheoryClass {
  id: string
  trainSignupId: string
  name: string
  trainOrganName: string
  /** Local time text, year-month-day hours:minutes:seconds */
  startTime: string
  endTime: string
  hours: Code
  address: string
  teacherName: string
  teacherPicturePath: string
  /** '' before the clock-in */
  clockInTime: string
}

/** Clock-in state of one practical or theory class. */
export interface ClockInRecord {
  /** What a clock-in is sent with: the booking of a practical class, the theory class itself. */
  operReserveId: string
  name: string
  address: string
  /** Site of the class, WGS-84 degrees. */
  longitude: Code
  latitude: Code
  startTime: string
  endTime: string
  /** '' before the clock-in */
  clockInTime: string
  clockInAddress: string
}

/** An examiner's arrangement: the same site fields, clocked in at the start and at the end. */
export interface ArrangeExaminer {
  id: string
  name: string
  address: string
  longitude: Code
  latitude: Code
  startTime: string
  endTime: string
  /** 0 asked, 1 accepted, 2 refused */
  status: Code
  startLongitude: Code
  startLatitude: Code
  endLongitude: Code
  endLatitude: Code
  /** Written by the server at each clock-in. */
  startClockInTime: string
  endClockInTime: string
}

/** Opening query of the clock-in page. */
export interface ClockInQuery {
  kind: 'practical' | 'theory' | 'examiner'
  id: string
}
