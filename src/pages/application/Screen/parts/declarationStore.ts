/* Where a declaration comes from and goes to: the server. Without it a change begins with what the phone has. */
import { heldBy } from '@/common/hazard/approval'
import { screenApi } from '@/common/hazard/screenApi'
import { hazardToken } from '@/common/script/hazardToken'
import { reasonOf } from '@/common/script/request'
import { dayText } from '@/core/dates'
import { readPosition } from '@/core/degrees'
import { kindOf, kindOrSlope } from '@/hazard/kinds'
import { readLocalRecord } from '@/hazard/records'
import { emptyDeclaration } from '@/hazard/review/records'
import type { Row } from '@/platform/types'
import { answered, apart, sideBySide, type FormStore, type OpenedForm } from '@/record/form/store'
import { systemConfig } from '@/static/config/systemConfig'
import type { DeclarationTable } from './declaration'
import { D_to_DFM, DFM_to_D, DFM_to_YSJWD } from './degrees'

export interface DeclaredPoint {
  UNIFIEDCODE: string
  DISASTERTYPE: string
  DISASTERUNITNAME: string
  /** Of a declaration that is there already. */
  DECLAREID: string
}

const text = (value: unknown) => String(value ?? '')
const NOT_READ = '申请没有取到。'
const writesOff = ({ STATETYPE }: Row) => STATETYPE === 'D'

/** What was typed stays until another point is picked. */
const degrees = ({ LONGITUDE, LATITUDE, orzLongitude, orzLatitude }: Row): Row =>
  sideBySide({
    orzLongitude: orzLongitude?.degree ? orzLongitude : D_to_DFM(LONGITUDE, 180),
    orzLatitude: orzLatitude?.degree ? orzLatitude : D_to_DFM(LATITUDE, 90),
  })
/** A point picked on the map. */
export function positioned(LONGITUDE: string, LATITUDE: string): Row {
  const [x, y] = [D_to_DFM(LONGITUDE, 180), D_to_DFM(LATITUDE, 90)]
  return {
    LONGITUDE,
    LATITUDE,
    ...degrees({ LONGITUDE, LATITUDE }),
    ...(x && y && { YSJD: DFM_to_YSJWD(x), YSWD: DFM_to_YSJWD(y) }),
  }
}

/** The form's record: the place and the degrees stand beside the server's fields. */
function declarationToEdit(found: Row, { UNIFIEDCODE, DISASTERTYPE, DISASTERUNITNAME }: DeclaredPoint): Row {
  const record = { ...emptyDeclaration(), ...found }
  // A new point may have been given another kind since its page was opened.
  const kind = UNIFIEDCODE ? DISASTERTYPE : record.DISASTERTYPE
  return {
    ...record,
    ...degrees(record),
    place: text(record.LOCATION),
    DISASTERTYPE: text(kind || record.DISASTERTYPE || DISASTERTYPE),
    // The host knows the name that the point had before.
    DISASTERUNITNAME: text(record.DISASTERUNITNAME) || DISASTERUNITNAME,
    WXDX: text(record.WXDX || record.THREATENOBJECT),
  }
}

/** What the map of its ranges is told of a point. */
export function onMap(found: Row): Row {
  const { DISASTERUNITNAME: DISASTERNAME, DISASTERTYPE, LATITUDE, LONGITUDE, SJLY, SJLYID, UNIFIEDCODE } = found
  return { DISASTERNAME, DISASTERTYPE, LATITUDE, LONGITUDE, SJLY, SJLYID, UNIFIEDCODE }
}

/** Where a point stands that nobody has placed yet. */
const nowhere = () => systemConfig.mapCenter.map((degree) => Number(degree).toFixed(6))
const isPlaced = ({ LONGITUDE, LATITUDE }: Row) =>
  readPosition(LONGITUDE, LATITUDE) && nowhere().join() !== [LONGITUDE, LATITUDE].join()
/**
 * A point that has no place yet lies where its typed degrees say. A new one follows them also when they are corrected
 * after it was picked on the map or saved.
 */
export function placeTyped(record: Row, isNew = false): Row {
  const { LONGITUDE, LATITUDE } = record
  const typedAt = (of: Row) => [DFM_to_D(apart(of, 'orzLongitude'), 180), DFM_to_D(apart(of, 'orzLatitude'), 90)]
  const [x, y] = typedAt(record)
  // A place that was picked is more exact than its seconds.
  const isThere = () => typedAt(degrees({ LONGITUDE, LATITUDE })).join() === [x, y].join()
  return x && y && !(isPlaced(record) && (!isNew || isThere())) ? positioned(x, y) : {}
}

/** Nothing while nobody has placed it. */
export function placeToShow(record: Row, isNew: boolean): Row | undefined {
  const at = { ...record, ...placeTyped(record, isNew) }
  return isPlaced(at) ? at : undefined
}

/** As the server takes it. */
export function declarationToSave(record: Row): Row {
  const body = Object.fromEntries(Object.entries(record).filter(([field]) => field !== 'place' && !/^orz/.test(field)))
  return { ...body, DISASTERNAME: record.DISASTERUNITNAME }
}
const withDegrees = (record: Row): Row => ({
  orzLongitude: apart(record, 'orzLongitude'),
  orzLatitude: apart(record, 'orzLatitude'),
})

export function declarationStore(
  table: DeclarationTable,
  point: DeclaredPoint,
  patrol: string,
  /** What the patrol has declared already, maybe as the other kind: it has one declaration. */
  declared: () => string,
  /** The keys of the declaration and of the survey record that the server has made for it. */
  yhdSave: (declareGuid: string, ZhdGuid: string) => void,
  /** It is filled in without the server. */
  onPhone = () => false,
): FormStore {
  const { UNIFIEDCODE, DISASTERTYPE, DECLAREID } = point
  /** It was filled in as the other kind, a change or a write-off. */
  const isOther = (there: Row) => writesOff(there) !== writesOff({ STATETYPE: table.declares })
  const fresh = (id: string, found: Row, declares: string) => ({
    record: { ...found, GUID: id, STATETYPE: declares },
    isNew: true,
  })
  /** A new one of a point that is known begins with its survey. */
  function begun(id: string, survey: Row | null | undefined): OpenedForm {
    // Whatever approval that is in, this one is in none.
    const copied: Row = { ...declarationToEdit(survey ?? { UNIFIEDCODE }, point), AUDITSTATUS: '' }
    return { ...fresh(id, { ...copied, OCCURTIME: copied.OCCURTIME || dayText() }, table.declares), copied }
  }
  async function read(key: string): Promise<OpenedForm | undefined> {
    const reply = await screenApi.GetFormData(hazardToken(), key)
    if (reply?.Success && !reply.Result) return { record: {}, isNew: true }
    if (!reply?.Result) return reply && { refused: NOT_READ + reasonOf(reply) }
    const held = await heldBy(hazardToken(), reply.Result)
    return held === undefined ? undefined : { record: declarationToEdit(reply.Result, point), key, held }
  }
  const copies = !!table.leads && !!UNIFIEDCODE
  return {
    keptAs: patrol || DECLAREID || UNIFIEDCODE,
    copies,
    async open(id) {
      if (copies && onPhone()) {
        const found = await readLocalRecord(kindOrSlope(DISASTERTYPE), UNIFIEDCODE)
        return found && { ...begun(id, found.record), key: id, onPhone: true }
      }
      if (DECLAREID) {
        const found = await read(DECLAREID)
        if (found?.isNew) return { refused: NOT_READ }
        return found?.record && isOther(found.record) ? { ...found, filled: { STATETYPE: table.declares } } : found
      }
      if (!UNIFIEDCODE) {
        const [LONGITUDE, LATITUDE] = nowhere()
        const record = { ...emptyDeclaration(), LONGITUDE, LATITUDE, DISASTERTYPE, OCCURTIME: dayText(), place: '' }
        return fresh(id, record, table.leads ? '' : table.declares)
      }
      const reply = await screenApi.GetYHDFormJson(hazardToken(), UNIFIEDCODE, kindOf(DISASTERTYPE)?.tableCode ?? '')
      if (!reply?.Success) return reply && { refused: '隐患点信息没有取到。' + reasonOf(reply) }
      return begun(id, reply.Result)
    },
    async again({ key, record }) {
      const found = await read(text(key || record?.GUID))
      // The other form was saved over it meanwhile: all that stands here is said anew.
      const differs = found?.record && !found.isNew && writesOff(found.record) !== writesOff(record!)
      return differs ? { held: found.held } : found
    },
    async save(record, { opened, made, sentAs }) {
      const placed = placeTyped(record, !UNIFIEDCODE)
      await sentAs(placed)
      const body = { ...declarationToSave({ ...record, ...placed }), ...withDegrees(record), ISTASKASSIGNMENT: '1' }
      if (!table.leads) Object.assign(body, { STATETYPE: table.declares })
      const key = opened.isNew ? declared() || made : text(opened.key || opened.record?.GUID)
      const reply = await screenApi.SaveByXPC(hazardToken(), key ? { ...body, GUID: key } : body, key)
      const outcome = answered(reply, ({ Result }) => {
        const GUID = text(Result.resultdata) || key || text(record.GUID)
        return { keys: [GUID], record: { GUID, ...placed } }
      })
      if (outcome.ok) yhdSave(outcome.keys[0]!, text(reply!.Result?.otherinfo))
      return outcome
    },
    async find({ data }) {
      const there = await screenApi.GetFormData(hazardToken(), data.GUID)
      return (
        there && (there.Result ? { key: there.Result.GUID, record: declarationToEdit(there.Result, point) } : false)
      )
    },
  }
}
