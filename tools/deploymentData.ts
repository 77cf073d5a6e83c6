/*
 * Reads the data of a deployment for the initial phone database: the code lists, and the codes of the known hazard
 * points. Each file of the folder is a response of the hazard back-end: the README names the calls under "Deploy it".
 */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'

type Row = Record<string, unknown>
const isObject = (value: unknown): value is Row => value instanceof Object && !Array.isArray(value)

/** Returns the `Result` of the response in a file. `isValid`: whether the `Result` is that of the right call. */
function readResult<T>(file: string, isValid: (result: unknown) => result is T): T {
  let response: unknown
  try {
    // The decoder removes a byte order mark, which `JSON.parse` would refuse.
    response = JSON.parse(new TextDecoder().decode(readFileSync(file)))
  } catch (error) {
    throw new Error(`${file} can't be read as JSON: ${(error as Error).message}`, { cause: error })
  }
  if (!isObject(response) || response.Success !== true)
    throw new Error(`${file} is not the response to a successful call: ${JSON.stringify(response).slice(0, 200)}`)
  if (!isValid(response.Result)) throw new Error(`${file} is the response to another call, or has no entries.`)
  return response.Result
}

/** The back-end may send `null` for a list without entries, and for a code without a name. */
const isCodeList = (list: unknown): list is Record<string, string | null> | null =>
  list === null || (isObject(list) && Object.values(list).every((name) => name === null || typeof name === 'string'))
const isCodeLists = (result: unknown): result is Record<string, Record<string, string | null> | null> =>
  isObject(result) &&
  Object.values(result).every(isCodeList) &&
  Object.values(result).some((list) => Object.keys(list ?? {}).length)

const isPageOfPoints = (result: unknown): result is { rows: Row[]; records: number } =>
  isObject(result) && Array.isArray(result.rows) && result.rows.every((row) => isObject(row) && 'UNIFIEDCODE' in row)

export function readDeploymentData(folder: string) {
  const lists = readResult(join(folder, 'codeLists.json'), isCodeLists)
  const pointsFile = join(folder, 'hazardPoints.json')
  const { rows, records } = readResult(pointsFile, isPageOfPoints)
  // Offline, the app would propose the codes of the missing points for new points.
  if (rows.length < records)
    throw new Error(`${pointsFile} has only ${rows.length} of ${records} points: request more rows.`)
  return {
    codeLists: Object.fromEntries(Object.entries(lists).map(([code, list]) => [code, list ?? {}])),
    // Anybody can download the database without a sign-in. So leave out the names, positions and persons.
    points: rows.filter(({ UNIFIEDCODE }) => UNIFIEDCODE).map(({ GUID, UNIFIEDCODE }) => ({ GUID, UNIFIEDCODE })),
  }
}
