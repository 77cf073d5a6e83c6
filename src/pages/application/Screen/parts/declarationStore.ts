/*
 * Reads and saves declarations on the server. The first row that applies decides with which record the form opens:
 *
 * | case                                       | function                | record in the form                 |
 * | ------------------------------------------ | ----------------------- | ---------------------------------- |
 * | offline, for a change of a known point     | `openWithSurveyOnPhone` | a copy of the survey on the phone  |
 * | the patrol has a declaration (`DECLAREID`) | `openExisting`          | this declaration                   |
 * | a change or a write-off of a known point   | `openWithSurvey`        | a copy of the survey on the server |
 * | a new point                                | `openForNewPoint`       | default values                     |
 *
 * All except `openExisting` begin a new declaration. Even so, its save may have to change a declaration on the server:
 * that of the patrol (`declarationKeyOfPatrol`), or that of an earlier save without a response (`existingKey`).
 */
import { whyDeclarationReadOnly } from '@/common/hazard/approval'
import { screenApi } from '@/common/hazard/screenApi'
import { hazardToken } from '@/common/script/hazardToken'
import { refusalReason } from '@/common/script/request'
import { dayText } from '@/core/dates'
import type { Declaration, HazardPoint } from '@/core/records'
import { kindByName, kindByNameOrSlope } from '@/hazard/kinds'
import { readSurveyFromPhone, stopIfCodeTaken } from '@/hazard/records'
import { emptyDeclaration } from '@/hazard/review/records'
import { changedFieldValues } from '@/record/form/changedFields'
import { outcomeOf, extractRecord, notSentOutcome, refusedOutcome } from '@/record/form/store'
import type { FormStore, OpenedForm, Outcome } from '@/record/form/store'
import { mergeForSave } from '@/record/merge'
import type { DeclarationTable } from './declarationForms'
import { defaultPosition, degreeFields, positionUpdateFromDegrees } from './declarationPosition'

export interface DeclaredPoint {
  UNIFIEDCODE: string
  DISASTERTYPE: string
  DISASTERUNITNAME: string
  /** Key of an existing declaration, '' for a new one. */
  DECLAREID: string
}

const text = (value: unknown) => String(value ?? '')
const NOT_READ = '申请没有取到。'
const SURVEY_NOT_READ = '隐患点信息没有取到。'
const isWriteOff = ({ STATETYPE }: Declaration) => STATETYPE === 'D'

/**
 * Returns the record as the form edits it: the server's fields, the name of the region, and the degrees that the form
 * shows.
 */
function declarationToEdit(
  found: Declaration,
  { UNIFIEDCODE, DISASTERTYPE, DISASTERUNITNAME }: DeclaredPoint,
): Declaration {
  const record = { ...emptyDeclaration(), ...found }
  // The user can change the kind of a new point, so the kind in its record may be newer than the page's `DISASTERTYPE`.
  const kind = UNIFIEDCODE ? DISASTERTYPE : record.DISASTERTYPE
  return {
    ...record,
    ...degreeFields(record),
    place: text(record.LOCATION),
    DISASTERTYPE: text(kind || record.DISASTERTYPE || DISASTERTYPE),
    // Prefer the name in the record: the host page may have an older one.
    DISASTERUNITNAME: text(record.DISASTERUNITNAME) || DISASTERUNITNAME,
    WXDX: text(record.WXDX || record.THREATENOBJECT),
  }
}

/** Returns the fields of a point that the map with its ranges needs. */
export function pointForRangeMap(found: Declaration): HazardPoint {
  const { DISASTERUNITNAME: DISASTERNAME, DISASTERTYPE, LATITUDE, LONGITUDE, SJLY, SJLYID, UNIFIEDCODE } = found
  return { DISASTERNAME, DISASTERTYPE, LATITUDE, LONGITUDE, SJLY, SJLYID, UNIFIEDCODE }
}

/** Returns the record as the server expects it, without the fields that only the form has. */
export function declarationToSave(record: Declaration): Declaration {
  const body = Object.fromEntries(Object.entries(record).filter(([field]) => field !== 'place' && !/^orz/.test(field)))
  return { ...body, DISASTERNAME: record.DISASTERUNITNAME }
}
const typedDegrees = (record: Declaration): Declaration => ({
  orzLongitude: extractRecord(record, 'orzLongitude'),
  orzLatitude: extractRecord(record, 'orzLatitude'),
})

export function createDeclarationStore(
  table: DeclarationTable,
  point: DeclaredPoint,
  patrolDraftKey: string,
  /**
   * Returns the key of the patrol's declaration, or '' if it has none yet. A patrol has only one declaration, whichever
   * form saved it.
   */
  declarationKeyOfPatrol: () => string,
  /** Called after a save, with the keys of the declaration and of the survey record that the server created for it. */
  noteSavedKeys: (declarationKey: string, ZhdGuid: string) => void,
  /** Returns whether the declaration is filled in offline. */
  isFilledInOffline = () => false,
): FormStore {
  const { UNIFIEDCODE, DISASTERTYPE, DECLAREID } = point
  /** Whether an existing declaration was saved with the other form: a change instead of a write-off, or the reverse. */
  const isOfOtherForm = (existing: Declaration) => isWriteOff(existing) !== isWriteOff({ STATETYPE: table.stateType })
  const newDeclaration = (keyIfNew: string, record: Declaration, stateType: string) => ({
    record: { ...record, GUID: keyIfNew, STATETYPE: stateType },
    isNew: true,
  })
  const readSurvey = () =>
    screenApi.GetYHDFormJson(hazardToken(), UNIFIEDCODE, kindByName(DISASTERTYPE)?.tableCode ?? '')
  /** A new declaration of a known point begins with a copy of the point's survey. */
  function newFromSurvey(keyIfNew: string, survey: Declaration | null | undefined): OpenedForm {
    // Clear the approval status of the survey: the new declaration is not in an approval yet.
    const copiedFrom: Declaration = { ...declarationToEdit(survey ?? { UNIFIEDCODE }, point), AUDITSTATUS: '' }
    return {
      ...newDeclaration(keyIfNew, { ...copiedFrom, OCCURTIME: copiedFrom.OCCURTIME || dayText() }, table.stateType),
      copiedFrom,
    }
  }
  /**
   * Returns a record with `isNew` if the server does not have the declaration. After `reread`, this tells the engine that
   * the declaration was deleted. `undefined`: no response.
   */
  async function readDeclaration(key: string): Promise<OpenedForm | undefined> {
    const reply = await screenApi.GetFormData(hazardToken(), key)
    if (reply?.Success && !reply.Result) return { record: {}, isNew: true }
    if (!reply?.Result) return reply && { refused: NOT_READ + refusalReason(reply) }
    const readOnlyBecause = await whyDeclarationReadOnly(hazardToken(), reply.Result)
    return readOnlyBecause === undefined
      ? undefined
      : { record: declarationToEdit(reply.Result, point), key, readOnlyBecause }
  }
  /** Whether the form declares a change of a known point. Then it also works offline, with the survey on the phone. */
  const startsWithCopy = !!table.feedsSurvey && !!UNIFIEDCODE

  // ---- the cases in which the form opens
  async function openExisting(): Promise<OpenedForm | undefined> {
    const found = await readDeclaration(DECLAREID)
    if (found?.isNew) return { refused: NOT_READ }
    // With `prefilled`, the next save also changes the type of the declaration, which the user has not typed.
    return found?.record && isOfOtherForm(found.record)
      ? { ...found, prefilled: { STATETYPE: table.stateType } }
      : found
  }
  function openForNewPoint(keyIfNew: string): OpenedForm {
    const [LONGITUDE, LATITUDE] = defaultPosition()
    const record = { ...emptyDeclaration(), LONGITUDE, LATITUDE, DISASTERTYPE, OCCURTIME: dayText(), place: '' }
    return newDeclaration(keyIfNew, record, table.feedsSurvey ? '' : table.stateType)
  }
  async function openWithSurvey(keyIfNew: string): Promise<OpenedForm | undefined> {
    const reply = await readSurvey()
    if (!reply?.Success) return reply && { refused: SURVEY_NOT_READ + refusalReason(reply) }
    return newFromSurvey(keyIfNew, reply.Result)
  }
  async function openWithSurveyOnPhone(keyIfNew: string): Promise<OpenedForm | undefined> {
    const found = await readSurveyFromPhone(kindByNameOrSlope(DISASTERTYPE), UNIFIEDCODE)
    return found && { ...newFromSurvey(keyIfNew, found.record), key: keyIfNew, onPhone: true }
  }

  // ---- the steps of a save
  /**
   * Adds to a new declaration what colleagues have corrected in the survey since it was copied. `blocker`: why the save
   * has to stop.
   */
  async function addCorrections(
    input: Declaration,
    { isNew, copiedFrom }: OpenedForm,
  ): Promise<{ record: Declaration; blocker?: Outcome }> {
    if (!isNew || !copiedFrom) return { record: input }
    const reply = await readSurvey()
    if (!reply) return { record: input, blocker: notSentOutcome }
    if (!reply.Success) return { record: input, blocker: refusedOutcome(SURVEY_NOT_READ + refusalReason(reply)) }
    const currentSurvey = reply.Result ? newFromSurvey('', reply.Result).copiedFrom! : {}
    return { record: mergeForSave(input, copiedFrom, currentSurvey, { always: table.fieldGroups }) }
  }
  /** Returns why the declaration with this key can't give the point the code. `undefined`: it can. */
  async function findCodeBlocker(key: string, code: string): Promise<Outcome | undefined> {
    if (code === UNIFIEDCODE) return undefined
    return stopIfCodeTaken(code, async () => {
      const reply = await screenApi.GetFormData(hazardToken(), key)
      return reply ? text(reply.Result?.UNIFIEDCODE) === code : 'noResponse'
    })
  }

  return {
    draftKey: patrolDraftKey || DECLAREID || UNIFIEDCODE,
    startsWithCopy,
    async open(keyIfNew) {
      if (startsWithCopy && isFilledInOffline()) return openWithSurveyOnPhone(keyIfNew)
      if (DECLAREID) return openExisting()
      return UNIFIEDCODE ? openWithSurvey(keyIfNew) : openForNewPoint(keyIfNew)
    },
    async reread({ key, record }) {
      const found = await readDeclaration(text(key || record?.GUID))
      // If the other form has overwritten the declaration meanwhile, return no record: this form then saves all of its
      // fields.
      const wasOverwritten = found?.record && !found.isNew && isWriteOff(found.record) !== isWriteOff(record!)
      return wasOverwritten ? { readOnlyBecause: found.readOnlyBecause } : found
    },
    async save(input, { opened, existingKey, noteSentValues }) {
      const { record, blocker } = await addCorrections(input, opened)
      if (blocker) return blocker
      /** '': the server does not have the declaration yet. */
      const savedKey = opened.isNew ? declarationKeyOfPatrol() || existingKey : text(opened.key || opened.record?.GUID)
      // Don't check the code of a new declaration. After a lost response, the server may already have this declaration,
      // and not every server finds it under its own key.
      const codeBlocker = opened.isNew ? undefined : await findCodeBlocker(savedKey, text(record.UNIFIEDCODE))
      if (codeBlocker) return codeBlocker
      const position = positionUpdateFromDegrees(record, !UNIFIEDCODE)
      await noteSentValues({ ...changedFieldValues(record, input), ...position })
      const body = { ...declarationToSave({ ...record, ...position }), ...typedDegrees(record), ISTASKASSIGNMENT: '1' }
      if (!table.feedsSurvey) Object.assign(body, { STATETYPE: table.stateType })
      const reply = await screenApi.SaveByXPC(hazardToken(), savedKey ? { ...body, GUID: savedKey } : body, savedKey)
      const outcome = outcomeOf(reply, ({ Result }) => {
        const GUID = text(Result.resultdata) || savedKey || text(record.GUID)
        return { keys: [GUID], record: { ...record, GUID, ...position } }
      })
      if (outcome.ok) noteSavedKeys(outcome.keys[0]!, text(reply!.Result?.otherinfo))
      return outcome
    },
    async find({ data }) {
      const reply = await screenApi.GetFormData(hazardToken(), data.GUID)
      if (!reply) return 'noResponse'
      if (!reply.Result) return 'absent'
      return { key: reply.Result.GUID, record: declarationToEdit(reply.Result, point) }
    },
  }
}
