/*
 * What the page of a patrol knows about this patrol, such as whether its point is new, and whether the page works
 * online. Only this module changes these values. A value is known only after the step that sets it. `openForms` runs the
 * steps 1 to 6:
 *
 * 1. `waitForSaveOfClosedPage`: an earlier page may still be saving this patrol. If the saved record has another
 *    declaration or result than the task list showed, a new page replaces this one.
 * 2. `isPendingUpload` is set, and with it `worksOnline`.
 * 3. `takeOverDrafts` moves drafts to `draftKey` from other draft keys. For a new point, it also moves the progress.
 * 4. `prepareRestoreQuestion` finds the drafts under `draftKey`, and `progressTracker.restore` the progress.
 * 5. `checkWhetherNewPoint` asks the server for `isNewPoint`, if there is a declaration. Step 6 does not wait for this.
 * 6. `openedKeys` are copied from the progress, and `isReady` lets the forms open.
 * 7. The record is loaded: `isReadOnly` is known. `reopenIfOutdated` may replace the page.
 *
 * For a read-only patrol ("browse"), `openForms` begins with step 5: there is no input to restore.
 */
import { computed, ref } from 'vue'
import { patrolDeclaresNewPoint } from '@/common/hazard/approval'
import { hazardToken } from '@/common/script/hazardToken'
import { session } from '@/common/script/session'
import { NewGuid } from '@/core/ids'
import type { Patrol } from '@/core/records'
import { POINT_UNCHANGED } from '@/core/review'
import { kindByName } from '@/hazard/kinds'
import { mustEditOnPhone } from '@/hazard/offline/pendingUploads'
import { draftKeyOfPatrol, NEW_POINT_DRAFT_KEY_PREFIX } from '@/hazard/review/patrolForm'
import { usePage } from '@/platform/pages'
import type { Row } from '@/platform/types'
import { skipRestoreQuestion } from '@/record/form/restoreQuestion'
import { pointKey, waitForSaves } from '@/record/form/runningSaves'
import type { OpenedForm } from '@/record/form/store'
import { findPageDrafts, type StoredDraft } from '@/record/form/storedDrafts'
import {
  addToDeclarationDraft,
  prepareRestoreQuestion,
  offerToRestoreUnsavedPoint,
  moveNewPointDraftsToTask,
} from './patrolDrafts'
import { trackPartsOnServer } from './patrolProgress'

export type OpenPatrol = ReturnType<typeof useOpenPatrol>
/**
 * Opens the patrol in the query of the page. The forms in the tabs tell the page what happens in them, with events of
 * `page.localBus`:
 * - `patrolRead`, from `Screening.vue`: the record is loaded, or could not be loaded. The value is the `OpenedForm`.
 * - `setItems` and `setChange`, from `Screening.vue`: the result of the patrol has changed. The values are the keys of
 *   the tabs that it needs, and its index in `patrolResultOptions`.
 * - `setMapData`, from `DeclarationForm.vue`: the form has read the hazard point.
 * - `dcbForm`, from `DeclarationForm.vue`: the hazard kind of the declaration has changed.
 */
export function useOpenPatrol() {
  const page = usePage()
  const { query } = page
  const { type = '', projectGUID = '', UNIFIEDCODE = '', XCRECORDGUID = '', DISASTERUNITNAME = '' } = query
  /** Whether this page adds a new point. Such a patrol has no task before its first save. */
  const addsPoint = type === 'add'

  // ---- where the patrol is saved, and what the user can change
  /**
   * Whether the patrol was saved offline and its upload is pending. The user then edits the local copy, even when the
   * app is online.
   */
  const isPendingUpload = ref(false)
  /** Whether the app is online and the patrol has no pending upload. */
  const worksOnline = computed(() => session.mode === 'online' && !isPendingUpload.value)
  /** Whether the patrol is read-only because of its approval. This is known once its record is loaded. */
  const isHeldByApproval = ref(false)
  const recordLoaded = new Promise<void>((resolve) =>
    page.localBus.on('patrolRead', ({ readOnlyBecause }: OpenedForm) => {
      isHeldByApproval.value = !!readOnlyBecause
      resolve()
    }),
  )
  const isReadOnly = computed(() => type === 'browse' || isHeldByApproval.value)

  // ---- the hazard point
  /**
   * Whether the server does not know the point yet. Such a point needs a declaration, whatever the patrol found. Unlike
   * `addsPoint`, this is also true when the user opens the patrol of a new point again.
   */
  const isNewPoint = ref(addsPoint)
  /**
   * The running or finished request that sets `isNewPoint`. Without a response `isNewPoint` keeps its value, and the
   * next call asks again.
   */
  let newPointCheck: Promise<unknown> | undefined
  const checkWhetherNewPoint = () =>
    (newPointCheck ??= patrolDeclaresNewPoint(hazardToken(), query.DECLAREGUID).then((isNew) => {
      if (isNew === undefined) newPointCheck = undefined
      else isNewPoint.value = isNew
    }))
  /** Whether the patrol found no change, and the user can no longer change this result. */
  const hasFixedResult = computed(() => query.ISYHDCHANGE === POINT_UNCHANGED && !isNewPoint.value && worksOnline.value)
  const kindName = ref(query.ZHLX || query.DISASTERTYPE || '')
  // The user can choose another kind in the declaration of a new point.
  page.localBus.on('dcbForm', (name: string) => (kindName.value = name))
  /** The point as the declaration form has read it. */
  const point = ref<Row>({})
  page.localBus.on('setMapData', (found?: Row) => found && (point.value = found))

  // ---- drafts, and the progress of earlier saves
  /** Returns the start of the draft keys of new points. `project`: '' for points that were begun offline. */
  const newPointPrefixFor = (project: string) => `${NEW_POINT_DRAFT_KEY_PREFIX}${project} ${query.DISASTERTYPE}`
  const newPointPrefix = newPointPrefixFor(projectGUID)
  /**
   * Draft key that all forms of the patrol share. For a new point the key is random, because the save of another new
   * point may still be running.
   */
  const draftKey = draftKeyOfPatrol(query.GUID, XCRECORDGUID, UNIFIEDCODE) || `${newPointPrefix} ${NewGuid()}`
  const userId = session.userId()
  /** The record as the task list showed it when this page opened. */
  const listedRecord = { GUID: XCRECORDGUID, DECLAREGUID: query.DECLAREGUID, ISYHDCHANGE: query.ISYHDCHANGE }
  const progressTracker = trackPartsOnServer(draftKey, listedRecord, (tab, input) =>
    addToDeclarationDraft(draftKey, tab, input),
  )
  const { storedParts } = progressTracker
  /** Keys of the record and the declaration that the forms open. A save on this page does not change them. */
  const openedKeys = ref({ XCRECORDID: '', DECLAREID: '' })
  function updateOpenedKeys(): void {
    openedKeys.value = { XCRECORDID: storedParts.XC_RECORDGUID, DECLAREID: storedParts.DECLAREGUID }
  }

  /**
   * Replaces this page if the saved record has another declaration or result than the task list showed: the list may
   * be older than the last save. Returns whether it did. `restoresInput`: the new page restores drafts without a
   * question.
   */
  function reopenAsSaved({ GUID, DECLAREGUID, ISYHDCHANGE }: Patrol, restoresInput: boolean): boolean {
    // The first patrol of a task has no record in the list: its forms find the record by the task.
    if (!XCRECORDGUID || GUID !== XCRECORDGUID) return false
    // A record without a result contains the form's default value.
    const savedValues: Patrol = { DECLAREGUID, ISYHDCHANGE: Number(ISYHDCHANGE) ? ISYHDCHANGE : query.ISYHDCHANGE }
    const hasSameResult = String(savedValues.ISYHDCHANGE ?? '') === (query.ISYHDCHANGE ?? '')
    // The page may know the declaration from the progress of an earlier save. That declaration may not be in the record
    // yet, so the one in the task list counts, too.
    const hasKnownDeclaration = [query.DECLAREGUID ?? '', storedParts.DECLAREGUID].includes(String(DECLAREGUID ?? ''))
    if (hasSameResult && hasKnownDeclaration) return false
    const newPage = page.replace('pages/application/Screen/tabForm/tabForm', { ...query, ...savedValues })
    if (newPage && restoresInput) skipRestoreQuestion(newPage)
    return true
  }

  // ---- the steps before the forms open
  /** Whether this page has waited for the save of a closed page. Then it restores drafts without a question. */
  let hasWaitedForSave = false
  /** The drafts that this page found when it opened, without deferred saves. */
  let draftsOfEarlierPages: StoredDraft[] = []
  /** Whether the forms can open: the drafts and the progress of earlier pages are restored. */
  const isReady = ref(false)

  /** Returns `false` if this page was closed or replaced meanwhile. */
  async function waitForSaveOfClosedPage(): Promise<boolean> {
    const saved = await waitForSaves(page, [draftKey, pointKey(UNIFIEDCODE)])
    hasWaitedForSave = !!saved
    if (!page.ref.alive) return false
    return !saved || !reopenAsSaved(saved, true)
  }
  /**
   * Moves drafts to this page that earlier pages have stored under another draft key. Returns `false` if the page was
   * closed before the user answered.
   */
  async function takeOverDrafts(): Promise<boolean> {
    if (!addsPoint) {
      await moveNewPointDraftsToTask(draftKey, listedRecord, { UNIFIEDCODE, DISASTERUNITNAME })
      return true
    }
    const canOpenForms = await offerToRestoreUnsavedPoint(page, draftKey, newPointPrefix, newPointPrefixFor(''))
    // From now on all drafts of this point are from this page, such as the survey of a kind that the user chose before,
    // so restore them without a question.
    if (canOpenForms) skipRestoreQuestion(page.ref)
    return canOpenForms
  }
  /** Returns `false` if this page does not open its forms. */
  async function restoreUnsavedWork(): Promise<boolean> {
    if (!(await waitForSaveOfClosedPage())) return false
    isPendingUpload.value = await mustEditOnPhone('tbl_xc_record', query.GUID)
    if (!(await takeOverDrafts())) return false
    draftsOfEarlierPages = await prepareRestoreQuestion(page, draftKey, DISASTERUNITNAME)
    await progressTracker.restore()
    return true
  }
  async function openForms(): Promise<void> {
    if (type !== 'browse' && !(await restoreUnsavedWork())) return
    if (query.DECLAREGUID && worksOnline.value) {
      // Until the server responds, assume a new point if the patrol found no change: at a known point, such a patrol
      // hardly ever has a declaration.
      isNewPoint.value = query.ISYHDCHANGE === POINT_UNCHANGED
      void checkWhetherNewPoint()
    }
    updateOpenedKeys()
    isReady.value = true
  }
  void openForms()

  return {
    query,
    addsPoint,
    projectGUID,
    draftKey,
    isReady,
    isPendingUpload,
    worksOnline,
    isReadOnly,
    /** Resolves when the record is loaded, so that `isReadOnly` is known. */
    recordLoaded,
    isNewPoint,
    checkWhetherNewPoint,
    hasFixedResult,
    kindName,
    kind: computed(() => kindByName(kindName.value)),
    point,
    /** Returns the name of the point for messages. */
    pointName: () => DISASTERUNITNAME || point.value.DISASTERNAME || UNIFIEDCODE || '新增隐患点',
    progressTracker,
    openedKeys,
    /** Returns the stored drafts. During a save, another user may sign in and open the same task: theirs must stay. */
    findOwnDrafts: () => findPageDrafts(draftKey, userId),
    /** Whether an earlier page has left this draft, and the user has not changed it since. */
    isUnseen: ({ storageKey, draft }: StoredDraft) =>
      draftsOfEarlierPages.some((one) => one.storageKey === storageKey && one.draft.at === draft.at),
    /**
     * Opens the patrol again if its loaded record is newer than the task list. `hasInput`: whether the user has already
     * typed something on this page.
     */
    reopenIfOutdated({ record = {}, onPhone }: OpenedForm, hasInput: boolean): void {
      // A local copy can be older than the task list. But if only the local copy has a declaration, it is newer.
      if (!onPhone || (record.DECLAREGUID && !query.DECLAREGUID)) reopenAsSaved(record, hasWaitedForSave || hasInput)
    },
    /** Takes over the keys of a loaded record that the task list did not show yet. */
    async updateKeysFrom(record: Patrol): Promise<void> {
      if (await progressTracker.switchToServerRecord(record)) updateOpenedKeys()
    },
  }
}
