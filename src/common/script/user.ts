import { downloadApi } from '@/common/hazard/downloadApi'
import { patrolApi } from '@/common/hazard/patrolApi'
import { profileApi } from '@/common/training/profileApi'
import { userCalls } from '@/common/uncalled/userCalls'

/** What the servers do for the person who is signed in. */
export const user = { ...profileApi, ...patrolApi, ...downloadApi, ...userCalls }
