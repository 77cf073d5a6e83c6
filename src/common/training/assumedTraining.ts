/*
 * Addresses and fields of the training back-end that each deployment may name in its own way.
 * A real deployment is matched here and nowhere else; the stand-in server imports the same types.
 */
import type { Code } from './trainingRecords'

export const assumedPaths = {
  /** GET current, size, trainSignupId ('' = all sign-ups) -> page of TheoryClass */
  theoryTrainList: '/api/ydxy/train/theoryTrainList',
  /** GET id -> TheoryClass */
  theoryTrainDetail: '/api/ydxy/train/theoryTrainDetail',
  /** GET current, size, status (0 asked, 1 accepted) -> page of ArrangeExaminer */
  arrangements: '/ksjg/arrangeexaminer/list',
  /** GET current, size, arrangeId, scored ('0' or '1') -> page of Examinee */
  examinees: '/ksjg/arrangeexaminer/examineeList',
  /** GET id -> MarkingSheet, blank until it is saved */
  markingSheet: '/ksjg/arrangeexaminer/markingSheet',
  /** POST MarkingResult; a sheet is saved once */
  saveMarkingSheet: '/ksjg/arrangeexaminer/saveMarkingSheet',
  /** GET current, size -> page of Message, without the content */
  messages: '/api/msg/list',
  /** GET id -> Message; it counts as read from then on */
  message: '/api/msg/detail',
} as const

/** Server parameter that holds the service terms shown at a registration, as HTML. */
export const TERMS_PARAMETER = 'register.serviceTerms'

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

/** `status` of a booked practical course. */
export const bookingStates = { 0: '未签到', 1: '已签到' }

/** Where and when somebody has to clock in. */
interface Site {
  name: string
  address: string
  /** WGS-84 degrees. */
  longitude: Code
  latitude: Code
  startTime: string
  endTime: string
}

/** Clock-in state of one practical or theory class. */
export interface ClockInRecord extends Site {
  /** What a clock-in is sent with: the booking of a practical class, the theory class itself. */
  operReserveId: string
  /** '' before the clock-in */
  clockInTime: string
  clockInAddress: string
}

/** An examiner's arrangement, clocked in at the start and at the end. */
export interface ArrangeExaminer extends Site {
  id: string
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

/** One subject of one person in an examination that an examiner is to score. */
export interface Examinee {
  /** Key of the marking sheet. */
  id: string
  name: string
  idCard: string
  admissionNum: string
  subjectName: string
  /** What the server says about the examinee, as "可考评" or "理论未通过". */
  stateText: string
  /** 1: may be scored now */
  eligible: Code
  /** '' until scored */
  score: Code
}

export interface MarkingItem {
  id: string
  text: string
  /** Deducted when the item is missed. */
  points: Code
  /** 1: missing it gives no points at all. */
  veto: Code
}

/** What an examiner fills in and signs. */
export interface MarkingResult {
  id: string
  /** Keys of the items that were missed. */
  missed: string[]
  score: number
  /** From opening to saving. */
  seconds: number
  /** Pictures as data addresses. */
  examinerSignature: string
  examineeSignature: string
}
export interface MarkingSheet extends MarkingResult {
  name: string
  admissionNum: string
  subjectName: string
  items: MarkingItem[]
  /** '' until saved */
  savedTime: string
}

export interface Message {
  id: string
  title: string
  content?: string
  /** What it is about: 'ExamarrangeStudent', 'Examine', or one of the two below. */
  module: 'ExamarrangeStudent' | 'Examine' | 'Certificate' | 'Transcript' | string
  sendTime: string
  isRead: Code
}

/** Row of the hazard side's users, with the fields that the address book shows besides the name. */
export interface AddressBookEntry {
  F_UserId: string
  F_RealName: string
  F_Mobile: string
  F_DepartmentName: string
}

/** Opening query of the clock-in page. */
export interface ClockInQuery {
  kind: 'practical' | 'theory' | 'examiner'
  id: string
}
