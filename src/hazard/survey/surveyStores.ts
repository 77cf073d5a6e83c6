/*
 * The two stores of a survey form. The form asks for a new store when it opens, and each time it changes between online
 * and offline work. Each store begins with the source and the target that `SurveyIdentity` returns at that moment. After
 * the save of a declaration's survey, the server's store reads this survey instead of the survey of the point:
 *
 * | form                             | reads online (source)     | saves online (target)                |
 * | -------------------------------- | ------------------------- | ------------------------------------ |
 * | separate page                    | the record in the query   | the same record, or one in a project |
 * | in a host page outside a patrol  | the record in the props   | the same record                      |
 * | in a patrol, declaration unsaved | the survey of the point   | a new record for the declaration     |
 * | in a patrol, declaration saved   | the declaration's record  | the same record                      |
 *
 * Offline, all of them read and save the local copy: the phone has one survey for each point. But within a patrol,
 * `useSurveyForm.ts` stores the input in a draft for the declaration. A new survey has no source.
 */
import { session } from '@/common/script/session'
import type { Page } from '@/platform/types'
import { pointKey } from '@/record/form/runningSaves'
import type { FormStore, OpenedForm } from '@/record/form/store'
import type { SaveMessages } from '@/record/form/table'
import { copySurveyToPhone } from '../offline/copyToPhone'
import { SAVED_ON_PHONE_MESSAGE } from '../offline/saveOnPhone'
import type { RecordSource } from '../records'
import { createPhoneSurveyStore } from './phoneSurveyStore'
import type { HostKeys } from './recordToSave'
import { createServerSurveyStore } from './serverSurveyStore'
import {
  sourceAndTargetForEmbedded,
  sourceAndTargetForPage,
  surveyDraftKeys,
  type HostSettings,
  type SurveySourceAndTarget,
} from './surveyRecords'
import type { SurveyFormTable } from './table'

export interface SurveyFormProps extends HostSettings, HostKeys {
  formTable: SurveyFormTable
  /**
   * Whether the form is a separate page. Then the page query identifies the record, the title bar has the save button,
   * and a save closes the page.
   */
  isPage?: boolean
  /** "browse": read-only. */
  type?: string
  /**
   * Returns values that the host page knows only at the moment of saving. They replace the props with the same names,
   * which no longer change after the page was closed.
   */
  keys?: () => HostKeys
  /** Whether the form reads and saves the record on the phone even when online. */
  onPhone?: boolean
}

const BUSY_MESSAGE = '正在保存，请勿重复点击！'
function phoneMessages(isNew: boolean): SaveMessages {
  const action = isNew ? '新增' : '编辑'
  const done = session.mode === 'online' ? SAVED_ON_PHONE_MESSAGE : `${action}成功！`
  const failed = `${action}失败！`
  return { again: BUSY_MESSAGE, done, failed, failedAt: 'centre', leaveAfter: 1000, event: 'disasterAddSuccess' }
}

/** Identifies the survey that the form reads and saves. Only a save on the server changes it. */
interface SurveyIdentity {
  sourceAndTarget(online: boolean): SurveySourceAndTarget
  /** Called after the first save of a new survey on the server. */
  onCreated?(created: RecordSource): void
  /** Called after each save on the server. */
  onSaved?(): void
}
/** For a separate page: the page query identifies the survey. */
function identityFromQuery({ query }: Page): SurveyIdentity {
  let current = query
  return {
    sourceAndTarget: (online) => sourceAndTargetForPage(current, online),
    // The form may stay open, and then continue offline with the created survey.
    onCreated(created) {
      current = { ...current, ...created }
    },
  }
}
/** For a form within a host page: its props identify the survey. */
function identityFromHost(props: HostSettings): SurveyIdentity {
  // The host page saves the declaration before this form, and passes its key at once. But until this form is saved, too,
  // it still shows the survey that it was opened with.
  let current = { ...props }
  return {
    sourceAndTarget: (online) => sourceAndTargetForEmbedded(current, online),
    onSaved() {
      current = { ...props }
    },
  }
}

export type SurveyStores = ReturnType<typeof createSurveyStores>
/** Creates the functions that return the stores. */
export function createSurveyStores(props: SurveyFormProps, page: Page) {
  const { formTable } = props
  /** The list of offline data opens this page with `loginStatus`, to show the local copy even when the app is online. */
  const isAlwaysOnPhone = props.onPhone || (!!props.isPage && !!page.query.loginStatus)
  const identity = props.isPage ? identityFromQuery(page) : identityFromHost(props)

  /** Some host pages pass the keys as props, others return them from `keys`. The stores ignore all other props. */
  const readHostKeys = (): HostKeys => ({ ...props, ...props.keys?.() })
  function createServerStore(): FormStore {
    const sourceAndTarget = identity.sourceAndTarget(true)
    const { source, target } = sourceAndTarget
    const store = createServerSurveyStore(formTable, sourceAndTarget, readHostKeys)
    return {
      ...store,
      async save(record, context) {
        const outcome = await store.save(record, context)
        if (outcome.ok && !source)
          identity.onCreated?.({ ...target, sjlyid: outcome.keys[0], UNIFIEDCODE: record.UNIFIEDCODE })
        return outcome
      },
      saveMessages: () => ({ again: BUSY_MESSAGE, ...formTable.saveMessages }),
      onSaved: identity.onSaved,
    }
  }
  function createPhoneStore(): FormStore {
    const store = createPhoneSurveyStore(formTable, identity.sourceAndTarget(false))
    // A record that was opened online and is copied to the phone keeps its source on the server.
    const { source, target } = identity.sourceAndTarget(true)
    return {
      ...store,
      saveMessages: phoneMessages,
      copyToPhone: isAlwaysOnPhone
        ? undefined
        : async ({ record }) => {
            const canContinue = await copySurveyToPhone(formTable.kind, record!, source!, target)
            // The offline list below may already be open: it shows the survey only now.
            if (canContinue) page.bus.emit('disasterAddSuccess', true)
            return canContinue
          },
    }
  }
  return {
    isAlwaysOnPhone,
    createServerStore,
    storeFor: (online: boolean): FormStore => ({
      ...(online && !isAlwaysOnPhone ? createServerStore() : createPhoneStore()),
      sharedKeys({ UNIFIEDCODE }) {
        const code = UNIFIEDCODE || identity.sourceAndTarget(online).source?.UNIFIEDCODE
        return code ? [pointKey(code), `survey:${code}`] : []
      },
    }),
    /** Returns the draft keys of an existing survey. Returns none for other surveys: their store has the draft keys. */
    draftKeysOf({ record, onPhone }: OpenedForm): string[] {
      const { source } = identity.sourceAndTarget(!onPhone)
      return props.patrolDraftKey || !record || !source ? [] : surveyDraftKeys(record, source)
    },
  }
}
