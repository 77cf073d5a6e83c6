import type { IdentityCheck } from '@/common/script/register'
import type { TrainingPage } from '@/common/types'
import type { Row } from '@/platform/types'
import { trainingCall } from './trainingCall'

/** Profile of a trainee. Fields that no screen shows are sent back unchanged. */
export interface temuserinfo extends Row {
  realName?: string
  picturePath?: string
  /** "1" female, anything else male */
  gender?: string
  cellNumber?: string
  idType?: string
  identityNumber?: string
}
/** Profile of an examiner. */
export interface kpyInfo extends Row {
  account?: string
  userId?: string
  name?: string
  picturePath?: string
  /** "0": works as an examiner; "1": no longer an examiner */
  status?: string
}
export interface DictionaryItem {
  dictKey: string
  dictValue: string
}
/** Profiles, certificates, results and sign-ups of the current user. */
export const profileApi = {
  temuserinfo: trainingCall<temuserinfo | undefined, string>('GET', '/tbl_temuserinfo/temuserinfo/detail', {
    data: (id) => ({ id }),
  }),
  kpyInfo: trainingCall<kpyInfo | undefined, string>('GET', '/api/ksjg/examiner/detail', { data: (id) => ({ id }) }),
  updateInfo: trainingCall<unknown, temuserinfo>('POST', '/tbl_temuserinfo/temuserinfo/update'),
  updateKpy: trainingCall<unknown, kpyInfo>('POST', '/api/ksjg/examiner/update'),
  identityAuthKpy: trainingCall<IdentityCheck>('POST', '/api/tbl/identityAuth/identityAuth'),
  dictionary: trainingCall<{ children: DictionaryItem[] }[]>('GET', '/blade-system/dict-biz/list'),
  dictionarynew: trainingCall<DictionaryItem[]>('GET', '/blade-system/dict-biz/dictionary'),
  getCertificateList: trainingCall<TrainingPage<Row>>(
    'GET',
    '/fzjg_certificate_manage/certificatemanage/getCertificateList',
  ),
  CertificateImage: trainingCall<string, { certificateManageId: string }>(
    'POST',
    '/fzjg_certificate_manage/certificatemanage/CertificateImage',
    {
      query: ({ certificateManageId }) => [['certificateManageId', certificateManageId]],
      data: () => undefined,
    },
  ),
  transcriptList: trainingCall<TrainingPage<Row>>('GET', '/api/tbl/transcript/getPageList'),
  trainSignupMyinfo: trainingCall<Row, Row | void>('GET', '/api/ydxy/home/trainSignupMyinfo'),
  getSignupConfirmInfo: trainingCall<Row, string>('GET', '/api/gz/trainSignup/getSignupConfirmInfo', {
    data: (trainTypeId) => ({ trainTypeId }),
  }),
  /** Reads a server setting. The request has the key in its query twice: from `address`, and from the record itself. */
  getParamValue: trainingCall<string, { paramkey: string }>('GET', '/api/home/getParamValue', {
    query: ({ paramkey }) => [['paramkey', paramkey]],
  }),
  getCumulativeHours: trainingCall<{ sumHours: number | string }, Row | void>(
    'GET',
    '/api/ydxy/train/getCumulativeHours',
  ),
}
