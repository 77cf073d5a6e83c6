/* The cracks of a watched point, on the server and in its patrol form (群测群防巡查). registerCracks.ts saves them. */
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
const isSameCrack = (one: Crack, other: Crack) => one.code === other.code && one.position === other.position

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
 * response. `others`: cracks that certainly come from elsewhere. `undefined`: the server does not respond now either.
 */
export async function findUnconfirmedCracks(
  onServer: Crack[],
  requests: Row[],
  others: Crack[],
): Promise<Crack[] | undefined> {
  const sent = requests.map(crackFromServer)
  const found: Crack[] = []
  for (const crack of onServer) {
    if (others.some(({ key }) => key === crack.key) || !sent.some((one) => isSameCrack(one, crack))) continue
    const { success, data } = await monitorRecordApi.GetLineChartData(hazardToken(), { relationguids: crack.key })
    if (!success || !data.Success) return undefined
    // A crack with a width is a colleague's: this form sends no widths before it has registered all its cracks.
    if (!data.Result?.length) found.push(crack)
  }
  return found
}

// ---- cracks in the form
/**
 * A crack in the field `cracks` of the form. The crack's code, position, width and key are further fields, whose names
 * end with `id`. Drafts on phones contain all these names, so they can't change.
 */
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
/** This field contains the key of an added crack after the form has registered the crack. */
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

/** A crack in the form, with the values of its fields. */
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
 * Sets the keys of cracks whose registration got no response, if the server has these cracks. Returns whether the server
 * has responded. `unconfirmed`: returns the requests of a step that got no response.
 */
async function setUnconfirmedKeys(
  cracks: CrackInput[],
  onServer: Crack[],
  unconfirmed: (step: string) => Row[],
): Promise<boolean> {
  for (const crack of cracks.filter(({ key }) => !key)) {
    const found = await findUnconfirmedCracks(onServer, unconfirmed(stepOfCrack(crack.row)), cracks)
    if (!found) return false
    // If this crack may also be a colleague's, the next save asks the user.
    if (found[0]) crack.key = found[0].key
  }
  return true
}

/**
 * Returns the form fields for the cracks on the server, and for those that the user has added in the form.
 * `registeredKeys`: keys of cracks that this form has registered. The user may have removed them from the form since.
 */
function fieldsOfAllCracks(onServer: Crack[], inForm: CrackInput[], registeredKeys: string[]): Row {
  const added = inForm.filter(({ row }) => !row.MONITORGUID)
  const ownKeys = [...registeredKeys, ...added.map(({ key }) => key)]
  const others = onServer.filter(({ key }) => !ownKeys.includes(key))
  const otherRows = others.map(({ key }): CrackRow => ({ id: key, MONITORGUID: key }))
  const stillThere = added.filter(({ key }) => !key || onServer.some((one) => one.key === key))
  return {
    cracks: [...otherRows, ...stillThere.map(({ row }) => row)],
    ...Object.assign({}, ...others.map((crack) => fieldsOfServerCrack({ id: crack.key }, crack))),
  }
}

/**
 * Returns the form fields for the cracks of a point: the cracks that the server has now, and those that the user has
 * added in `record`. `undefined`: no response. `unconfirmed`: returns the requests of a step that got no response.
 */
export async function loadCrackFields(
  UNIFIEDCODE: string,
  record: Row = {},
  unconfirmed: (step: string) => Row[] = () => [],
): Promise<Row | undefined> {
  const onServer = UNIFIEDCODE ? await readCracks(UNIFIEDCODE) : []
  if (!onServer) return undefined
  const inForm = readCrackInputs(record)
  if (!(await setUnconfirmedKeys(inForm, onServer, unconfirmed))) return undefined
  // If the user has removed a registered crack from the form, its key is still in `record`.
  const registeredKeys = Object.keys(record).flatMap((field) => (field.startsWith(KEY_PREFIX) ? [record[field]] : []))
  return { cracksOf: UNIFIEDCODE, ...fieldsOfAllCracks(onServer, inForm, registeredKeys) }
}
/**
 * Adds the loaded cracks to the attempts to save the patrol. Otherwise the next save would count these cracks as new
 * input, and ask the user whether to send a second patrol.
 */
export function addLoadedCracks(attempts: SaveAttempt[], loadedFields: Row): void {
  const isLoaded = ({ MONITORGUID }: CrackRow) => !!MONITORGUID
  for (const { data, typed } of attempts) {
    // The user may have chosen another point since the attempt.
    if (data.UNIFIEDCODE !== loadedFields.cracksOf) continue
    const added = (data.cracks ?? []).filter((crack: CrackRow) => !isLoaded(crack))
    typed.cracks = [...loadedFields.cracks.filter(isLoaded), ...added]
    Object.assign(data, loadedFields, { cracks: typed.cracks })
  }
}
/** Returns a message about cracks in the form that a colleague has deleted on the server. '': there are none. */
export function deletedCracksMessage(record: Row, { cracks }: Row): string {
  const deleted = readCrackInputs(record).filter(({ row }) => !cracks.some(({ id }: CrackRow) => id === row.id))
  return deleted.length ? `裂缝${deleted.map(({ code }) => `“${code}”`).join('')}已被他人删除。` : ''
}
