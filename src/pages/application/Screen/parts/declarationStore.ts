/*
 * Reads and saves declarations on the server. Offline, the declaration of a change begins with a copy of the survey on
 * the phone.
 */
import { whyDeclarationReadOnly } from '@/common/hazard/approval'
import { screenApi } from '@/common/hazard/screenApi'
import { hazardToken } from '@/common/script/hazardToken'
import { refusalReason } from '@/common/script/request'
import { dayText } from '@/core/dates'
import { readPosition } from '@/core/degrees'
import type { Declaration, HazardPoint } from '@/core/records'
import { kindByName, kindByNameOrSlope } from '@/hazard/kinds'
import { readSurveyFromPhone, stopIfCodeTaken } from '@/hazard/records'
import { emptyDeclaration } from '@/hazard/review/records'
import { changedFieldValues } from '@/record/form/changedFields'
import { outcomeOf, extractRecord, combineRecords, notSentOutcome, refusedOutcome } from '@/record/form/store'
import type { FormStore, OpenedForm } from '@/record/form/store'
import { mergeForSave } from '@/record/merge'
import { systemConfig } from '@/static/config/systemConfig'
import type { DeclarationTable } from './declarationForms'
import { D_to_DFM, DFM_to_D, DFM_to_YSJWD } from './degrees'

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
 * Returns the degrees, minutes and seconds that the form shows. If the record has none, they are computed from its
 * decimal position.
 */
const degreeFields = ({ LONGITUDE, LATITUDE, orzLongitude, orzLatitude }: Declaration): Declaration =>
  combineRecords({
    orzLongitude: orzLongitude?.degree ? orzLongitude : D_to_DFM(LONGITUDE, 180),
    orzLatitude: orzLatitude?.degree ? orzLatitude : D_to_DFM(LATITUDE, 90),
  })
/** Returns all position fields of the declaration for a position in decimal degrees. */
export function fieldsFromPosition(LONGITUDE: string, LATITUDE: string): Declaration {
  const [x, y] = [D_to_DFM(LONGITUDE, 180), D_to_DFM(LATITUDE, 90)]
  return {
    LONGITUDE,
    LATITUDE,
    ...degreeFields({ LONGITUDE, LATITUDE }),
    ...(x && y && { YSJD: DFM_to_YSJWD(x), YSWD: DFM_to_YSJWD(y) }),
  }
}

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

/**
 * Initial position of a new point: the centre of the map. `hasPosition` treats a point at this position as a point
 * without one.
 */
const defaultPosition = () => systemConfig.mapCenter.map((degree) => Number(degree).toFixed(6))
const hasPosition = ({ LONGITUDE, LATITUDE }: Declaration) =>
  readPosition(LONGITUDE, LATITUDE) && defaultPosition().join() !== [LONGITUDE, LATITUDE].join()
/**
 * Returns the position fields for the typed degrees, if the point has no position yet. In a new point, typed degrees
 * also replace a position that was picked on the map or saved before. `{}`: the record keeps its position.
 */
export function positionUpdateFromDegrees(record: Declaration, isNew = false): Declaration {
  const { LONGITUDE, LATITUDE } = record
  const typedPosition = (of: Declaration) => [
    DFM_to_D(extractRecord(of, 'orzLongitude'), 180),
    DFM_to_D(extractRecord(of, 'orzLatitude'), 90),
  ]
  const [x, y] = typedPosition(record)
  // Compare in whole seconds: a position that was picked on the map is more exact than the degrees in the form.
  const isSamePosition = () => typedPosition(degreeFields({ LONGITUDE, LATITUDE })).join() === [x, y].join()
  return x && y && !(hasPosition(record) && (!isNew || isSamePosition())) ? fieldsFromPosition(x, y) : {}
}

/** Returns the record with the position that the map has to show. `undefined`: the point has no position yet. */
export function recordWithMapPosition(record: Declaration, isNew: boolean): Declaration | undefined {
  const positionedRecord = { ...record, ...positionUpdateFromDegrees(record, isNew) }
  return hasPosition(positionedRecord) ? positionedRecord : undefined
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
  const newDeclaration = (id: string, record: Declaration, stateType: string) => ({
    record: { ...record, GUID: id, STATETYPE: stateType },
    isNew: true,
  })
  const readSurvey = () =>
    screenApi.GetYHDFormJson(hazardToken(), UNIFIEDCODE, kindByName(DISASTERTYPE)?.tableCode ?? '')
  /** A new declaration of a known point begins with a copy of the point's survey. */
  function newFromSurvey(id: string, survey: Declaration | null | undefined): OpenedForm {
    // Clear the approval status of the survey: the new declaration is not in an approval yet.
    const copiedFrom: Declaration = { ...declarationToEdit(survey ?? { UNIFIEDCODE }, point), AUDITSTATUS: '' }
    return {
      ...newDeclaration(id, { ...copiedFrom, OCCURTIME: copiedFrom.OCCURTIME || dayText() }, table.stateType),
      copiedFrom,
    }
  }
  async function read(key: string): Promise<OpenedForm | undefined> {
    const reply = await screenApi.GetFormData(hazardToken(), key)
    if (reply?.Success && !reply.Result) return { record: {}, isNew: true }
    if (!reply?.Result) return reply && { refused: NOT_READ + refusalReason(reply) }
    const readOnlyBecause = await whyDeclarationReadOnly(hazardToken(), reply.Result)
    return readOnlyBecause === undefined
      ? undefined
      : { record: declarationToEdit(reply.Result, point), key, readOnlyBecause }
  }
  const startsWithCopy = !!table.feedsSurvey && !!UNIFIEDCODE
  return {
    draftKey: patrolDraftKey || DECLAREID || UNIFIEDCODE,
    startsWithCopy,
    async open(id) {
      if (startsWithCopy && isFilledInOffline()) {
        const found = await readSurveyFromPhone(kindByNameOrSlope(DISASTERTYPE), UNIFIEDCODE)
        return found && { ...newFromSurvey(id, found.record), key: id, onPhone: true }
      }
      if (DECLAREID) {
        const found = await read(DECLAREID)
        if (found?.isNew) return { refused: NOT_READ }
        return found?.record && isOfOtherForm(found.record)
          ? { ...found, prefilled: { STATETYPE: table.stateType } }
          : found
      }
      if (!UNIFIEDCODE) {
        const [LONGITUDE, LATITUDE] = defaultPosition()
        const record = { ...emptyDeclaration(), LONGITUDE, LATITUDE, DISASTERTYPE, OCCURTIME: dayText(), place: '' }
        return newDeclaration(id, record, table.feedsSurvey ? '' : table.stateType)
      }
      const reply = await readSurvey()
      if (!reply?.Success) return reply && { refused: SURVEY_NOT_READ + refusalReason(reply) }
      return newFromSurvey(id, reply.Result)
    },
    async reread({ key, record }) {
      const found = await read(text(key || record?.GUID))
      // If the other form has overwritten the declaration meanwhile, return no record: this form then saves all of its
      // fields.
      const differs = found?.record && !found.isNew && isWriteOff(found.record) !== isWriteOff(record!)
      return differs ? { readOnlyBecause: found.readOnlyBecause } : found
    },
    async save(input, { opened, existingKey, noteSentValues }) {
      let record = input
      if (opened.isNew && opened.copiedFrom) {
        // Colleagues may have corrected the survey since it was copied.
        const reply = await readSurvey()
        if (!reply?.Success) return reply ? refusedOutcome(SURVEY_NOT_READ + refusalReason(reply)) : notSentOutcome
        const survey = reply.Result ? newFromSurvey('', reply.Result).copiedFrom! : {}
        record = mergeForSave(input, opened.copiedFrom, survey, { always: table.fieldGroups })
      }
      const key = opened.isNew ? declarationKeyOfPatrol() || existingKey : text(opened.key || opened.record?.GUID)
      const code = text(record.UNIFIEDCODE)
      const findWithThisCode = async () => {
        const reply = await screenApi.GetFormData(hazardToken(), key)
        if (!reply) return 'noResponse'
        return reply.Result && text(reply.Result.UNIFIEDCODE) === code ? reply.Result : 'absent'
      }
      // After a lost response, a new declaration can't be found under its own key on every server.
      const needsCheck = !opened.isNew && code !== UNIFIEDCODE
      const stopped = needsCheck ? await stopIfCodeTaken(code, findWithThisCode) : undefined
      if (stopped) return stopped
      const position = positionUpdateFromDegrees(record, !UNIFIEDCODE)
      await noteSentValues({ ...changedFieldValues(record, input), ...position })
      const body = { ...declarationToSave({ ...record, ...position }), ...typedDegrees(record), ISTASKASSIGNMENT: '1' }
      if (!table.feedsSurvey) Object.assign(body, { STATETYPE: table.stateType })
      const reply = await screenApi.SaveByXPC(hazardToken(), key ? { ...body, GUID: key } : body, key)
      const outcome = outcomeOf(reply, ({ Result }) => {
        const GUID = text(Result.resultdata) || key || text(record.GUID)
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
