/*
 * The cracks of a watched point, on the server and in its patrol form (群测群防巡查). registerCracks.ts saves them.
 *
 * The form has these fields for cracks. Drafts on phones contain them, so their names can't change:
 *
 * | field                     | contains                                                                  |
 * | ------------------------- | ------------------------------------------------------------------------- |
 * | `cracksOf`                | the `UNIFIEDCODE` of the point whose cracks were loaded                   |
 * | `cracks`                  | a `CrackRow` for each crack: loaded from the server, or added by the user |
 * | `code.<id>`, `place.<id>` | code and position of the crack whose `CrackRow` has this `id`             |
 * | `width.<id>`              | the width that the user has measured                                      |
 * | `key.<id>`                | for an added crack: its key, after this form has registered it            |
 *
 * So a crack on the server comes from this form if a field `key.<id>` contains its key. If the request to register a
 * crack got no response, `findUnconfirmedCracks` looks for this crack. All others come from elsewhere.
 */
import { monitorRecordApi } from '@/common/hazard/monitorRecordApi'
import { hazardToken } from '@/common/script/hazardToken'
import { readRecordSentAsJsonText } from '@/hazard/watched/jsonTextStore'
import type { Row } from '@/platform/types'
import type { SaveAttempt } from '@/record/form/saving'
import { slopeSigns } from './signs'

export const crackPositionOptions = slopeSigns.crack.map(([name]) => ({ key: name!, value: name! }))
/** Initial code of a new crack. Different cracks can have this code, because the user need not change it. */
export const NEW_CRACK_CODE = 'LF'

export interface Crack {
  /** Key of the crack on the server. '': the server does not have the crack yet. */
  key: string
  code: string
  position: string
}
const hasSameCodeAndPosition = (one: Crack, other: Crack) => one.code === other.code && one.position === other.position

// ---- cracks on the server
/** Converts a crack from the field names of the server. A request to register a crack has no `GUID`. */
export const crackFromServer = ({ GUID = '', MONITORPOINTCODE, MONITORTYPE }: Row): Crack => ({
  key: GUID,
  code: MONITORPOINTCODE,
  position: MONITORTYPE,
})
/** Reads all cracks of the point. `undefined`: no response. */
export async function readCracks(UNIFIEDCODE: string): Promise<Crack[] | undefined> {
  const { found, refused } = await readRecordSentAsJsonText<Row[]>(monitorRecordApi.GetRealtion, UNIFIEDCODE)
  return refused ? undefined : Array.isArray(found) ? found.map(crackFromServer) : []
}

/**
 * Returns the cracks on the server that `requests` may have registered. This form has sent these requests, but got no
 * response. `excluded`: cracks that certainly don't come from these requests. `undefined`: the server does not respond
 * now either.
 */
export async function findUnconfirmedCracks(
  onServer: Crack[],
  requests: Row[],
  excluded: Crack[],
): Promise<Crack[] | undefined> {
  const sent = requests.map(crackFromServer)
  const found: Crack[] = []
  for (const crack of onServer) {
    if (excluded.some(({ key }) => key === crack.key) || !sent.some((one) => hasSameCodeAndPosition(one, crack)))
      continue
    const { success, data } = await monitorRecordApi.GetLineChartData(hazardToken(), { relationguids: crack.key })
    if (!success || !data.Success) return undefined
    // A crack with a width is a colleague's: this form sends no widths before it has registered all its cracks.
    if (!data.Result?.length) found.push(crack)
  }
  return found
}

// ---- cracks in the form
/** An entry of the field `cracks`. */
export interface CrackRow {
  id: string
  /** Key of a crack that was loaded from the server. Missing: the user has added the crack in this form. */
  MONITORGUID?: string
  /** The user has added the crack before the cracks of the point were loaded. So the point may already have it. */
  mayBeKnown?: boolean
}
export const fieldOfCrackCode = ({ id }: CrackRow) => `code.${id}`
export const fieldOfCrackPosition = ({ id }: CrackRow) => `place.${id}`
export const fieldOfCrackWidth = ({ id }: CrackRow) => `width.${id}`
const KEY_PREFIX = 'key.'
export const fieldOfCrackKey = ({ id }: CrackRow) => KEY_PREFIX + id
/** Returns the key of the crack on the server. '': the server does not have the crack yet. */
export const serverKeyOfCrack = (row: CrackRow, record: Row): string =>
  row.MONITORGUID ?? record[fieldOfCrackKey(row)] ?? ''
/** Returns the fields that show a crack of the server in the form. */
export const fieldsOfServerCrack = (row: CrackRow, { code, position }: Crack): Row => ({
  [fieldOfCrackCode(row)]: code,
  [fieldOfCrackPosition(row)]: position,
})
/** Name of the step that registers the crack: see `SaveContext.runStep`. */
export const stepOfCrack = ({ id }: CrackRow) => `crack ${id}`

/** A crack in the form, with the values of all its fields. */
export interface CrackInput extends Crack {
  row: CrackRow
  /** '': the user has not measured the crack. '0' is a width. */
  width: string
}
/** Reads the cracks from the fields of the form. Changes of the result don't change the form. */
export const readCrackInputs = (record: Row): CrackInput[] =>
  (record.cracks ?? []).map((row: CrackRow) => ({
    row,
    key: serverKeyOfCrack(row, record),
    code: record[fieldOfCrackCode(row)],
    position: record[fieldOfCrackPosition(row)],
    width: String(record[fieldOfCrackWidth(row)] ?? '').trim() && record[fieldOfCrackWidth(row)],
  }))

/**
 * Sets the keys of cracks whose registration got no response, if the server has these cracks. Returns whether the
 * server has responded. `unconfirmedRequestsOf`: returns the requests of a step that got no response.
 */
async function setUnconfirmedKeys(
  cracks: CrackInput[],
  onServer: Crack[],
  unconfirmedRequestsOf: (step: string) => Row[],
): Promise<boolean> {
  for (const crack of cracks.filter(({ key }) => !key)) {
    const found = await findUnconfirmedCracks(onServer, unconfirmedRequestsOf(stepOfCrack(crack.row)), cracks)
    if (!found) return false
    // If this crack may also be a colleague's, the next save asks the user.
    if (found[0]) crack.key = found[0].key
  }
  return true
}

/** The form fields for the cracks of a point, with `code.<id>` and `place.<id>` of the loaded cracks. */
export interface CrackFields extends Row {
  cracksOf: string
  cracks: CrackRow[]
}
/**
 * Returns the form fields for the cracks on the server, and for those that the user has added in the form.
 * `registeredKeys`: keys of cracks that this form has registered. The user may have removed them from the form since.
 */
function fieldsOfAllCracks(
  onServer: Crack[],
  inForm: CrackInput[],
  registeredKeys: string[],
): Row & { cracks: CrackRow[] } {
  const added = inForm.filter(({ row }) => !row.MONITORGUID)
  const keysFromThisForm = [...registeredKeys, ...added.map(({ key }) => key)]
  const fromElsewhere = onServer.filter(({ key }) => !keysFromThisForm.includes(key))
  const loadedRows = fromElsewhere.map(({ key }): CrackRow => ({ id: key, MONITORGUID: key }))
  const addedAndNotDeleted = added.filter(({ key }) => !key || onServer.some((one) => one.key === key))
  return {
    cracks: [...loadedRows, ...addedAndNotDeleted.map(({ row }) => row)],
    ...Object.assign({}, ...fromElsewhere.map((crack) => fieldsOfServerCrack({ id: crack.key }, crack))),
  }
}

/**
 * Returns the form fields for the cracks of a point: the cracks that the server has now, and those that the user has
 * added in `record`. `undefined`: no response. `unconfirmedRequestsOf`: as in `setUnconfirmedKeys`.
 */
export async function loadCrackFields(
  UNIFIEDCODE: string,
  record: Row = {},
  unconfirmedRequestsOf: (step: string) => Row[] = () => [],
): Promise<CrackFields | undefined> {
  const onServer = UNIFIEDCODE ? await readCracks(UNIFIEDCODE) : []
  if (!onServer) return undefined
  const inForm = readCrackInputs(record)
  if (!(await setUnconfirmedKeys(inForm, onServer, unconfirmedRequestsOf))) return undefined
  // If the user has removed a registered crack from the form, its key is still in `record`.
  const registeredKeys = Object.keys(record).flatMap((field) => (field.startsWith(KEY_PREFIX) ? [record[field]] : []))
  return { cracksOf: UNIFIEDCODE, ...fieldsOfAllCracks(onServer, inForm, registeredKeys) }
}
/**
 * Adds the loaded cracks to the attempts to save the patrol. Otherwise the next save would count these cracks as new
 * input, and ask the user whether to send a second patrol.
 */
export function addLoadedCracks(attempts: SaveAttempt[], loadedFields: CrackFields): void {
  const isLoaded = ({ MONITORGUID }: CrackRow) => !!MONITORGUID
  for (const { data, typed } of attempts) {
    // The user may have chosen another point since the attempt.
    if (data.UNIFIEDCODE !== loadedFields.cracksOf) continue
    const added = (data.cracks ?? []).filter((crack: CrackRow) => !isLoaded(crack))
    typed.cracks = [...loadedFields.cracks.filter(isLoaded), ...added]
    Object.assign(data, loadedFields, { cracks: typed.cracks })
  }
}
/** Returns a message about cracks in `record` that a colleague has deleted on the server. '': there are none. */
export function deletedCracksMessage(record: Row, { cracks }: CrackFields): string {
  const deleted = readCrackInputs(record).filter(({ row }) => !cracks.some(({ id }) => id === row.id))
  return deleted.length ? `裂缝${deleted.map(({ code }) => `“${code}”`).join('')}已被他人删除。` : ''
}
