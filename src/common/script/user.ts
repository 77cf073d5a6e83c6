import { downloadApi } from '@/common/hazard/downloadApi'
import { patrolApi } from '@/common/hazard/patrolApi'
import { profileApi } from '@/common/training/profileApi'
import { userCalls } from '@/common/uncalled/userCalls'

/**
 * Calls about the profile of the signed-in user, their patrols and tasks, and the downloads for offline work, in one
 * object.
 */
export const user = { ...profileApi, ...patrolApi, ...downloadApi, ...userCalls }
