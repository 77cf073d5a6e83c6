/* Calls that no page of this app uses. The object `user` (src/common/script/user.ts) includes them. */
import { createWorkListCall } from '@/common/hazard/patrolApi'
import { hazardPostCall } from '@/common/hazard/hazardCall'
import { trainingCall } from '@/common/training/trainingCall'
import type { Row } from '@/platform/types'

/**
 * Collects calls for user data, regions, work types and patrol records in one object to be merged
 * into another. Most entries are ready-made calls from the shared factories.
 */
const nothing = () => undefined
const submit = hazardPostCall<[key: string], unknown>(
  '/api/TBL_XC_RECORDApi/SubmitEntity',
  (keyValue) => ({ keyValue }),
  nothing,
)
const commit = hazardPostCall<[key: string]>('/api/TBL_DECLAREApi/CommitSH', (keyValue) => ({ keyValue }), nothing)

export const userCalls = {
  verification: trainingCall<unknown>('GET', '/tbl_temuserinfo/temuserinfo/verification'),
  XZQHtree: trainingCall<Row[], string>('GET', '/blade-system/region/lazy-tree', {
    // The argument is the parent's code, sent as `parentCode`; `nothing` keeps it from also being
    // sent as data.
    query: (code) => [['parentCode', code]],
    data: nothing,
  }),
  getFZDXList: trainingCall<Row[], void>('GET', '/api/worktype/getFZDXList', { data: nothing }),
  getChildList: trainingCall<{ id: string; name: string }[]>('GET', '/api/worktype/getChildList'),
  getProcessedList: createWorkListCall((f) => ({ ISCL: '1', CATEGORY: f.CATEGORY })),
  // Callers pass the key first, while calls from `hazardPostCall` take the token first, so this
  // wrapper swaps the two.
  SubmitEntity: (key: string, token: string) => submit(token, key),
  CommitSH: (key: string, token: string) => commit(token, key),
}
