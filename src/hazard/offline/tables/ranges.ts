/*
 * Uploads drawn ranges: one row for each layer of a point. `uploadRow.ts` calls `findOnServer`, merges the shapes with
 * those that it returns, and then calls `saveOnServer`.
 *
 * The server has two tables of ranges. The data source (`SJLY`) of the range, or else of its point, selects the table:
 *
 * | `SJLY`             | server table         | key of a range | fields that link the range            |
 * | ------------------ | -------------------- | -------------- | ------------------------------------- |
 * | '1', '2', '3', '7' | `rangesWithApproval` | `GUID`         | `SUBCODE`, `SJLY`, `SJLYID`           |
 * | all others         | `rangesOfPoints`     | `SPATIALID`    | `SUBCODE`, with the value of `SJLYID` |
 */
import { toColumnText } from '@/common/script/db/db'
import { updatePendingRangeCodes } from '@/common/hazard/updateRangeCodes'
import { rangeApi } from '@/common/hazard/rangeApi'
import { hazardToken } from '@/common/script/hazardToken'
import { isSaved } from '@/common/script/request'
import type { RangeRecord } from '@/core/records'
import { hazardKinds } from '../../kinds'
import { readRowsOrThrow } from '../rowMetadata'
import { noResponseError, UploadError, type UploadTable } from '../uploadTable'

/** One of the two tables that the server has for ranges. */
interface ServerTable {
  /** Name of the field with the server's key of a range. */
  keyName: 'GUID' | 'SPATIALID'
  read: typeof rangeApi.GetLayer
  save: typeof rangeApi.SaveEntity
  /** Returns the fields that connect a range with its point and its source. */
  links(range: RangeRecord, source: Pick<RangeRecord, 'SJLY' | 'SJLYID'>): RangeRecord
}
/** For ranges that need approval, together with the record that they belong to. */
const rangesWithApproval: ServerTable = {
  keyName: 'GUID',
  read: rangeApi.GetHistoryLayer,
  save: rangeApi.SaveFormSH,
  links: ({ SUBCODE }, { SJLY, SJLYID }) => ({ SUBCODE, SJLY, SJLYID }),
}
/** For all other ranges. */
const rangesOfPoints: ServerTable = {
  keyName: 'SPATIALID',
  read: rangeApi.GetLayer,
  save: rangeApi.SaveEntity,
  links: (_, { SJLYID }) => ({ SUBCODE: SJLYID }),
}
const SOURCES_WITH_APPROVAL = ['1', '2', '3', '7']

/** Finds out which record a range belongs to, and in which table the server has the range. */
async function readSource({ SJLY, SJLYID, SUBCODE }: RangeRecord) {
  const [point] = await readRowsOrThrow('select SJLY from tbl_hazardbasicinfo_history where UNIFIEDCODE = ?', [SUBCODE])
  const source = { SJLY: toColumnText(SJLY || point?.SJLY || ''), SJLYID: SJLYID || SUBCODE }
  return { source, serverTable: SOURCES_WITH_APPROVAL.includes(source.SJLY) ? rangesWithApproval : rangesOfPoints }
}

/** Returns the ranges that the server has on the same layer of the point. */
async function readServerLayer(range: RangeRecord): Promise<RangeRecord[]> {
  const { source, serverTable } = await readSource(range)
  const list = await serverTable.read(hazardToken(), range.LAYERID, source.SJLYID)
  if (!list?.Success) throw noResponseError()
  return [...(list.Result?.resultdata ?? [])]
}

/** Returns the shapes in the JSON text of a range. `undefined`: the text is damaged. */
function shapesIn(BOUNDARY: unknown): unknown[] | undefined {
  try {
    const list: unknown = JSON.parse(toColumnText(BOUNDARY || '[]'))
    return Array.isArray(list) ? list : undefined
  } catch {
    return undefined
  }
}

/**
 * Returns the JSON text for the shapes on this phone and the shapes that a colleague has added on the server.
 * `undefined`: the text of a range is damaged.
 */
function mergeShapes(localText: unknown, serverText: unknown, baseText: unknown): string | undefined {
  const [localShapes, serverShapes, baseShapes = []] = [localText, serverText, baseText].map(shapesIn)
  if (!localShapes || !serverShapes) return undefined
  // If the phone lacks a shape of the base version, the user has deleted it: don't take it for a colleague's new shape.
  const known = new Set([...localShapes, ...baseShapes].map((shape) => JSON.stringify(shape)))
  return JSON.stringify([...localShapes, ...serverShapes.filter((shape) => !known.has(JSON.stringify(shape)))])
}

export default {
  table: 'tbl_spatialinfo_history',
  groupColumn: 'SUBCODE',
  uploadedAfter: hazardKinds.map(({ localTable }) => localTable),
  authorColumn: 'UPDATEUSER',
  title: ({ DESCRIBE, SPATIALNAME }) => [DESCRIBE, SPATIALNAME || '灾害点范围'].filter(Boolean).join(' '),
  fieldRules: async () => ({
    name: (field) => ({ BOUNDARY: '画的范围' })[field],
    show(_, value) {
      const list = shapesIn(value)
      return list ? `${list.length} 个图形` : toColumnText(value)
    },
    combine: (field, own, serverVersion, baseVersion) =>
      field === 'BOUNDARY' ? mergeShapes(own.BOUNDARY, serverVersion.BOUNDARY, baseVersion.BOUNDARY) : undefined,
  }),

  async findOnServer({ local, baseVersion, wasOnServer }) {
    // The server may still have to move ranges to new point codes. Finish these moves first: a later move would
    // overwrite the range that is uploaded now.
    await updatePendingRangeCodes()
    const { keyName } = (await readSource(local)).serverTable
    const serverRanges = await readServerLayer(local)
    // If the code of the point has changed, the server may still have the range under the old code.
    if (baseVersion && baseVersion.SUBCODE !== local.SUBCODE)
      serverRanges.push(
        ...(await readServerLayer({ ...local, SUBCODE: baseVersion.SUBCODE, SJLYID: baseVersion.SJLYID })),
      )
    const knownKey = wasOnServer ? toColumnText(local[keyName]) : ''
    // If the key of the range is unknown, find the range by its shapes: the current shapes, or the shapes of an earlier
    // upload that got no response.
    const knownBoundaries = [local.BOUNDARY, baseVersion?.BOUNDARY]
    const serverRange =
      (knownKey && serverRanges.find((range) => toColumnText(range[keyName]) === knownKey)) ||
      serverRanges.find((range) => knownBoundaries.includes(range.BOUNDARY))
    // A range that was deleted on the server is created again.
    if (!serverRange) return 'absent'
    // Only the shapes count as a change: the server spells the names and codes of a range differently.
    return { key: toColumnText(serverRange[keyName]), serverVersion: { ...local, BOUNDARY: serverRange.BOUNDARY } }
  },

  async saveOnServer(record, { local }, existing) {
    const { source, serverTable } = await readSource(local)
    const { SPATIALNAME, LAYERID, DESCRIBE, SUBTYPE, BOUNDARY } = record
    const body = { SPATIALNAME, LAYERID, DESCRIBE, SUBTYPE, BOUNDARY, ...serverTable.links(local, source) }
    const reply = await serverTable.save(hazardToken(), existing?.key ?? '', body)
    if (!reply) throw noResponseError()
    if (!isSaved(reply)) throw new UploadError(reply.Result?.message || '范围没有保存成功')
    const { keyName } = serverTable
    const returnedKey = reply.Result?.resultdata
    const savedKey =
      existing?.key ||
      (typeof returnedKey === 'string' && returnedKey) ||
      // Some servers don't return the key of a new range. Look for the range by its shapes.
      toColumnText((await readServerLayer(local)).find((range) => range.BOUNDARY === BOUNDARY)?.[keyName] ?? '')
    const { GUID, SPATIALID } = local
    const rangeKeys = { GUID, SPATIALID, [keyName]: savedKey || local[keyName] }
    // `keys` is for the files of a record, and ranges have none.
    return { keys: [], row: { ...record, ...rangeKeys, ...source } }
  },
} satisfies UploadTable
