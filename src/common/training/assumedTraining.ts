/*
 * URLs and fields of the training back-end. Their names can be different in each deployment: adapt them here, and
 * nowhere else. The stand-in back-end imports the same types. The comment on each path has the form "METHOD parameters
 * -> result".
 */
import type { Code } from './trainingRecords'

export const deploymentPaths = {
  /** GET current, size, trainSignupId ('' = all sign-ups) -> page of TheoryClass */
  theoryTrainList: '/api/ydxy/train/theoryTrainList',
  /** GET id -> TheoryClass */
  theoryTrainDetail: '/api/ydxy/train/theoryTrainDetail',
  /** GET current, size, status (0 requested, 1 accepted) -> page of ArrangeExaminer */
  arrangements: '/ksjg/arrangeexaminer/list',
  /** GET current, size, arrangeId, scored ('0' or '1') -> page of Examinee */
  examinees: '/ksjg/arrangeexaminer/examineeList',
  /** GET id -> MarkingSheet, blank until it is saved */
  markingSheet: '/ksjg/arrangeexaminer/markingSheet',
  /** POST MarkingResult; each sheet can be saved only once */
  saveMarkingSheet: '/ksjg/arrangeexaminer/saveMarkingSheet',
  /** GET current, size -> page of Message, without the content */
  messages: '/api/msg/list',
  /** GET id -> Message; marks it as read */
  message: '/api/msg/detail',
} as const

/** Name of the server parameter that holds the terms of service as HTML. The registration page shows them. */
export const TERMS_PARAMETER = 'register.serviceTerms'

/**
 * Type of `deploymentPaths`. The stand-in back-end can import only types, so it repeats the paths. With this type, the
 * compiler finds paths that differ.
 */
export type AssumedPaths = typeof deploymentPaths

/** Query parameter `category` of the notice list. */
export type NoticeCategory = 1 /* trainees */ | 2 /* examiners */

/** One theory class of a training that the trainee signed up for. */
export interface TheoryClass {
  id: string
  trainSignupId: string
  name: string
  trainOrganName: string
  /** Time in China, in the format `year-month-day hours:minutes:seconds`. */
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

/** Where and when the user has to clock in. */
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
  /**
   * Key that a clock-in sends: the key of the booking for a practical class, the key of the class for a theory class.
   */
  operReserveId: string
  /** '' before the clock-in */
  clockInTime: string
  clockInAddress: string
}

/** An appointment of an examiner, who clocks in at its start and at its end. */
export interface ArrangeExaminer extends Site {
  id: string
  /** 0 requested, 1 accepted, 2 refused */
  status: Code
  startLongitude: Code
  startLatitude: Code
  endLongitude: Code
  endLatitude: Code
  /** The server sets these times when the examiner clocks in. */
  startClockInTime: string
  endClockInTime: string
}

/** An examinee whom an examiner scores in one subject of an examination. */
export interface Examinee {
  /** Key of the marking sheet. */
  id: string
  name: string
  idCard: string
  admissionNum: string
  subjectName: string
  /** State of the examinee as a text from the server, such as "可考评" or "理论未通过". */
  stateText: string
  /** 1: the examinee can be scored now */
  eligible: Code
  /** '' until scored */
  score: Code
}

export interface MarkingItem {
  id: string
  text: string
  /** Points that are deducted if the examinee misses the item. */
  points: Code
  /** 1: an examinee who misses the item gets no points at all. */
  veto: Code
}

/** The part of a marking sheet that the examiner fills in. The examiner and the examinee sign it. */
export interface MarkingResult {
  id: string
  /** Keys of the items that were missed. */
  missed: string[]
  score: number
  /** Seconds from opening the sheet to saving it. */
  seconds: number
  /** Both signatures are pictures as data URLs. */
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
  /** Topic of the message. */
  module: 'ExamarrangeStudent' | 'Examine' | 'Certificate' | 'Transcript' | string
  sendTime: string
  isRead: Code
}

/** A user of the hazard side, with the fields that the address book shows. */
export interface AddressBookEntry {
  F_UserId: string
  F_RealName: string
  F_Mobile: string
  F_DepartmentName: string
}

/** Query parameters of the clock-in page. */
export interface ClockInQuery {
  kind: 'practical' | 'theory' | 'examiner'
  id: string
}
