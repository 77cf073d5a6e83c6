/* Records of the training back-end, with the fields that the client reads or writes; servers send more. */

/** A code of the server, as a number or as text: 4 and "4" mean the same. */
export type Code = number | string

export interface NoticeRecord {
  id: string
  title: string
  updateTime?: string
  source?: string
  releaseTime?: string
  /** Text of the notice as HTML */
  content?: string
}

export interface TrainOrgan {
  trainOrganId: string
  trainOrganName: string
  trainOrganPhone: string
  trainOrganAddress: string
  trainItem: string
}

export interface TrainClass {
  trainTypeId: string
  trainTypeName: string
  score: Code
  certObjectName: string
  eligibleTypeName: string
  operTypeName: string
  /** 0 initial, 1 refresher, 2 renewal */
  examType: Code
  trainNum: number
  /** Status of the trainee's own sign-up for this class, as in `TrainSignup.status`; '' or -1 without a sign-up. */
  trainStatus: Code
  trainSignupId: string
}

export interface TrainOrganInfo {
  name: string
  address: string
  phone: string
  trainList: TrainClass[]
}

export interface Worktype {
  id: string
  name: string
}

export interface RegionNode {
  id: string
  title: string
  value: string
}

/** An examination open for sign-up. */
export interface ExamineSignup {
  id: string
  name: string
  examRegionName: string
  examOrganName: string
  certObjectName: string
  eligibleTypeName: string
  operTypeName: string
  examType: Code
  examSubject: Code
  theoryHours: Code
  operHours: Code
  examCharge: Code
  auditstatus: Code | null
  trainOrganId: string
  trainSignupId: string
  examCondition: string
  /** Several items, separated by '；' */
  requirement: string
}

/** A practical course. */
export interface OperTrain {
  id: string
  name: string
  trainOrganName: string
  certObjectName: string
  eligibleTypeName: string
  operTypeName: string
  examType: Code
  content: string
  hours: Code
  timeText: string
  spaceStartTime: string
  address: string
  peopleNum: number
  reserveNum: number
  surplusNum: number
  teacherName: string
  teacherPicturePath: string
  status?: Code
  /** Several items, separated by '；' */
  requirement: string
}

/** A training sign-up of the current user. */
export interface TrainSignup {
  trainSignupId: string
  trainTypeId: string
  trainTypeName: string
  trainOrganName: string
  certObjectName: string
  eligibleTypeName: string
  operTypeName: string
  examSubject: Code
  examType: Code
  signupTime: string
  /** 0 待审核, 1 审核不通过, 2 待缴费, 3 培训中, 4 已达标 */
  status: Code
  theoryTrainTimeText: string
  operTrainTimeText: string
  /** The trainee's rating of the training; '' before they have rated it */
  pf: Code
}

export interface NationalCertificate {
  certId: string
  firstCertDate: string
  nextReplyTime: string
  beginTime: string
  endTime: string
}

/** The trainee's profile for one sign-up. Fields that no screen shows are sent back unchanged. */
export interface SignupProfile {
  name: string
  identity: string
  /** '1' = resident identity card */
  idType: Code
  /** 0 male, 1 female */
  gender: Code
  birthday: string
  age: Code
  personalAvatar: string
  headimg?: string
  phone: string
  companyName: string
  companyPhone: string
  startWorkTime: string
  positionYears: Code
  qualification: Code
  technicalTitle: Code
  major: Code
  workMajor: Code
  post: Code
  nation: Code
  remarks: string
  certificateList: NationalCertificate[]
  countryCertificateId: string
  firstCertificateDate: string
  reviewDate: string
  certificateStartDate: string
  certificateEndDate: string
  reviewValidDay?: unknown
  certificateValidDay?: unknown
  renewalTypeYear: string
}

/** The data that a trainee confirms before a sign-up. */
export interface SignupConfirmation {
  name: string
  trainOrganName: string
  certObjectName: string
  eligibleTypeName: string
  operTypeName: string
  personNum: Code
  examType: Code
  examSubject: Code
  signupStartDate: string
  signupEndDate: string
  trainStartDate: string
  trainEndDate: string
  trainAddress: string
  contactPhone: string
  /** Several items, separated by '；' */
  qualAuditDesc: string
  /** The client sends this list back unchanged. */
  certList: unknown[]
  bjInvitationCode?: string
}

/** The trainee's own examination. */
export interface Examine {
  examineId: string
  studentId: string
  examplanName: string
  examType: Code
  examSubject: Code
  certificateObjectExt: string
  jobTypeExt: string
  unitTypeExt: string
  /** Time in China, in the format `year-month-day hours:minutes:seconds`. */
  examTheoryTime: string
  examTheoryEndTime: string
  examTheoryAddress: string
  examOperTime: string
  examOperEndTime: string
  examOperAddress: string
  auditstatus: Code
  auditReason: string
  llexamCharge: Code
  scexamCharge: Code
  llPayStatus: Code
  scPayStatus: Code
  entrustPay: Code
  theoryScore: Code
  theoryMakeupScore: Code
  llExamArrangeid: string
}

/** 1 theory fee, 2 practical fee */
export type PayCategory = 1 | 2

export interface CertificateRecord {
  id: string
  certificateObjectName: string
  operTypeName: string
  certificateNumber: string
  /** The whole period of validity, not only its start. */
  startDate: string
  reviewTime: string
}

export interface Transcript {
  examplanName: string
  examPeoplename: string
  admissionNum: string
  /** 0 初考, 1 补考, 2 换证 */
  examType: Code
  theoryScore: Code
  theoryMakeupScore: Code
  operateScore: Code
  operateMakeupScore: Code
  examResult: Code
}
