import { downloadApi } from '@/common/hazard/downloadApi'
import { patrolApi } from '@/common/hazard/patrolApi'
import { profileApi } from '@/common/training/profileApi'
import { userCalls } from '@/common/uncalled/userCalls'

/** All server calls about the signed-in user, in one object. */
export const user = { ...profileApi, ...patrolApi, ...downloadApi, ...userCalls }
