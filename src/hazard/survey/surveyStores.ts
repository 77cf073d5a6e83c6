/* The two stores of a survey form. The form changes to the other store when the session goes online or offline. */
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
import { sourceAndTargetForEmbedded, sourceAndTargetForPage, surveyDraftKeys, type HostSettings } from './surveyRecords'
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

export type SurveyStores = ReturnType<typeof createSurveyStores>
/** Creates the functions that return the stores. */
export function createSurveyStores(props: SurveyFormProps, page: Page) {
  const { formTable } = props
  /** The list of offline data opens this page with `loginStatus`, to show the local copy even when the app is online. */
  const isAlwaysOnPhone = props.onPhone || (!!props.isPage && !!page.query.loginStatus)

  // ---- which survey the form shows
  /** Identifies the survey of a separate page. */
  let query = page.query
  /** Call this after the first online save of a new survey: the form may stay open, and then continue offline. */
  function rememberCreatedSurvey(created: RecordSource): void {
    query = { ...query, ...created }
  }
  /** Identifies the survey of a form within a host page. */
  let host: HostSettings = { ...props }
  /**
   * Call this after each save. The host page saves the declaration before this form, and passes its key at once. But
   * until this form is saved, too, it still shows the survey that it was opened with.
   */
  function takeOverHostSettings(): void {
    host = { ...props }
  }
  const sourceAndTargetFor = (online: boolean) =>
    props.isPage ? sourceAndTargetForPage(query, online) : sourceAndTargetForEmbedded(host, online)

  // ---- the stores
  /** Some host pages pass the keys as props, others return them from `keys`. The stores ignore all other props. */
  const readHostKeys = (): HostKeys => ({ ...props, ...props.keys?.() })
  function createServerStore(): FormStore {
    const sourceAndTarget = sourceAndTargetFor(true)
    const { source, target } = sourceAndTarget
    const store = createServerSurveyStore(formTable, sourceAndTarget, readHostKeys)
    return {
      ...store,
      async save(record, context) {
        const outcome = await store.save(record, context)
        if (outcome.ok && !source)
          rememberCreatedSurvey({ ...target, sjlyid: outcome.keys[0], UNIFIEDCODE: record.UNIFIEDCODE })
        return outcome
      },
      saveMessages: () => ({ again: BUSY_MESSAGE, ...formTable.saveMessages }),
      onSaved: takeOverHostSettings,
    }
  }
  function createPhoneStore(): FormStore {
    const store = createPhoneSurveyStore(formTable, sourceAndTargetFor(false))
    // A record that was opened online and is copied to the phone keeps its source on the server.
    const { source, target } = sourceAndTargetFor(true)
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
  const storeFor = (online: boolean): FormStore => ({
    ...(online && !isAlwaysOnPhone ? createServerStore() : createPhoneStore()),
    sharedKeys({ UNIFIEDCODE }) {
      const code = UNIFIEDCODE || sourceAndTargetFor(online).source?.UNIFIEDCODE
      return code ? [pointKey(code), `survey:${code}`] : []
    },
  })
  return {
    isAlwaysOnPhone,
    storeFor,
    createServerStore,
    /** Returns the draft keys of an existing survey. Returns none for other surveys: their store has the draft keys. */
    draftKeysOf({ record, onPhone }: OpenedForm): string[] {
      const { source } = sourceAndTargetFor(!onPhone)
      return props.patrolDraftKey || !record || !source ? [] : surveyDraftKeys(record, source)
    },
  }
}
