/*
 * What phones have stored of unfinished work. The app must still read it after an update, so the type checker reports
 * here each field that has got another name in the code. To change a format, let the code read both names, and add a
 * sample. Give the samples no types: an editor would then rename their fields together with the code.
 */
import { expect, test } from 'vitest'
import type { PendingSubmission } from './common/hazard/submitPatrol'
import type { CodeChange } from './common/hazard/updateRangeCodes'
import type { PendingFile } from './common/script/outbox'
import type { RecentSignIn } from './common/script/recentSignIns'
import type { Track } from './core/track'
import type { RangeDraft } from './map/ranges/draftAutosave'
import type { StoredInput } from './pages/application/consultation/parts/unsentInput'
import type { CrackRow } from './pages/application/monitorinfo/parts/cracks'
import type { PatrolProgress } from './pages/application/Screen/parts/patrolProgress'
import type { Draft } from './record/form/draft'
import type { TypedSheet } from './training/unconfirmedSheets'

const photo = { node: '1', group: '照片', name: '1.jpg', ext: 'jpg', fileKey: 'f1', kept: '_doc/1.jpg' }
const request = { data: {}, at: '2026-03-17 08:30:00' }
const input = {
  fields: { WXHS: '35' },
  before: { WXHS: '30' },
  first: {},
  achieved: {
    steps: { 'crack 1': { data: '{}', result: 'key' } },
    sent: { 'crack 2': [request] },
    tries: [{ ...request, typed: {}, as: {}, files: ['1.jpg'], other: true, told: true }],
  },
  copied: true,
  gone: true,
  id: 'key',
  at: '2026-03-17 08:30:00',
}
const shape = { FeatureName: '', Coordinates: 'POINT(103 31)', GeoType: 'Point', lineType: 'solid', FillColor: '' }
const row = { GUID: '1', SUBCODE: '1', SPATIALNAME: '', LAYERID: '1', BOUNDARY: '[]', ISUPLOAD: '0', DATASTATUS: '1' }
const samples = {
  draft: { ...input, files: [{ ...photo, of: 'key' }], here: ['_doc/2.jpg'], saved: { ...input, photos: ['2.jpg'] } },
  cracks: [{ id: '1', MONITORGUID: 'key', mayBeKnown: true }],
  patrol: {
    XC_RECORDGUID: '1',
    DECLAREGUID: '2',
    ZhdGuid: '3',
    record: { XCINFO: '' },
    by: 'tab',
    typed: { WXHS: '' },
  },
  submission: { record: '1', declaration: '2', at: 1, decided: '', refused: '' },
  codeChange: { from: '1', to: '2', at: 1, stored: true },
  file: {
    file: { path: '_doc/1.jpg', name: '1.jpg', ext: 'jpg' },
    owner: '1',
    moduleId: '',
    typeCode: '',
    tried: true,
  },
  ranges: {
    LAYERID: '1',
    online: true,
    records: [{ stored: { key: '1', BOUNDARY: '[]', row }, kept: [shape], drawn: [shape] }],
    shapes: [{ of: 0, shape }],
    sent: ['[]'],
  },
  markingSheet: {
    sent: [{ missed: ['1'], seconds: 60, of: '李四' }],
    missed: ['1'],
    signed: { examiner: '', examinee: '' },
    files: [photo],
  },
  signIn: { user: {}, userpwd: '', typed: 'diaocha' },
  track: {
    id: '1',
    subject: '510181010001',
    startTime: 1,
    endTime: 2,
    startAddress: '',
    endAddress: '',
    points: [{ latitude: 31, longitude: 103 }],
  },
  chat: {
    text: '',
    tried: { key: '1', at: 1, text: '', lost: true, anew: true },
    pictures: [{ path: '_doc/1.jpg', name: '1.jpg', ext: 'jpg', key: '2', at: 1 }],
  },
}
interface Formats {
  draft: Draft
  cracks: CrackRow[]
  patrol: PatrolProgress
  submission: PendingSubmission
  codeChange: CodeChange
  file: PendingFile
  ranges: RangeDraft
  markingSheet: TypedSheet
  signIn: RecentSignIn
  track: Track
  chat: StoredInput
}

/** The names of fields, at any depth, that the sample `S` has and the format `F` does not. */
type UnknownFields<S, F> = 0 extends 1 & F
  ? never
  : S extends (infer Item)[]
    ? F extends (infer Format)[]
      ? UnknownFields<Item, Format>
      : never
    : S extends object
      ? { [K in keyof S]: K extends keyof F ? UnknownFields<S[K], NonNullable<F[K]>> : K }[keyof S]
      : never

const unknownFieldsOf = <S>(_samples: S): UnknownFields<S, Formats>[] => []

test('the app knows the names of all fields that phones have stored', () => {
  // The type checker names the unknown fields in this line. The list itself is always empty.
  const unknownFields: never[] = unknownFieldsOf(samples)
  expect(unknownFields).toEqual([])
})
