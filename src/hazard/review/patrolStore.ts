/* The store for the record of a patrol: on the server, or in the phone database. */
import type { FormStore } from '@/record/form/store'
import { draftKeyOfPatrol } from './patrolForm'
import type { PatrolOptions } from './patrolRecord'
import { createPhonePatrolStore } from './phonePatrolStore'
import { createServerPatrolStore } from './serverPatrolStore'

export function createPatrolStore(options: PatrolOptions, online: boolean): FormStore {
  const { patrolDraftKey, TASKGUID, XCRECORDID } = options
  const draftKey = patrolDraftKey || draftKeyOfPatrol(TASKGUID, XCRECORDID)
  const store = online ? createServerPatrolStore(options) : createPhonePatrolStore(options)
  return { ...store, draftKey, sharedKeys: () => [draftKey] }
}
