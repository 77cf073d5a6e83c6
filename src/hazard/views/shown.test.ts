/*
 * Checks the survey views against the survey forms, so that a value entered in a form can also be
 * read in the view of the same hazard kind. Forms and views are collected from their folders,
 * flattened to plain rows and compared by field, label and displayed text. Further tests fix the
 * results for monitoring suggestions and signs of deformation, where the outcome depends on
 * several fields.
 */
import { describe, expect, test } from 'vitest'
import { hazardDictionaries } from '../../../backend/seed/dictionaries'
import { storeDictionaries } from '@/common/script/dictionary'
import {
  allRows,
  fieldsOf as writtenBy,
  knownOptions,
  withFoldedRows,
  type FieldRow,
  type FormRow,
} from '@/record/form/table'
import type { Row } from '@/platform/types'
import { createViewLines, valueText } from '@/record/view/lines'
import { fieldsOfItem as readBy, itemsOfSection, type ViewItem, type ViewRow } from '@/record/view/table'
import type { SurveyFormTable } from '../survey/table'
import type { SurveyViewTable } from '../view/surveyViewStore'
import { allDeformationSignRows } from '../view/surveyRows'

// Must run before the tests turn codes into text, because the options and texts come from these
// dictionaries.
storeDictionaries({ Result: hazardDictionaries })

/**
 * Takes each exported object that has a `kind`. The risk and write-off views have none, so they
 * are left out.
 */
const tablesOf = <T extends object>(files: Record<string, Record<string, unknown>>) =>
  Object.values(files)
    .flatMap((exported) => Object.values(exported))
    .filter((table): table is T => typeof table === 'object' && table !== null && 'kind' in table)
/**
 * New forms are picked up without a change here. Test files are excluded, because importing them
 * would register their tests again.
 */
const forms = tablesOf<SurveyFormTable>(import.meta.glob(['../forms/*.ts', '!../forms/*.test.ts'], { eager: true }))
const views = tablesOf<SurveyViewTable>(import.meta.glob(['./*.ts', '!./*.test.ts'], { eager: true }))

/**
 * Opens nested items recursively and ignores display conditions, so rows that exclude each other
 * are both in the result.
 */
const viewRows = (items: ViewItem[]): ViewRow[] =>
  items.flatMap((item) => (item.kind === 'row' ? [item] : 'rows' in item ? viewRows(item.rows) : []))
const formRows = (rows: FormRow[]): FieldRow[] =>
  withFoldedRows(rows).flatMap((row): FieldRow[] => {
    // Slots count from 1, as in the field names: a group with five slots gives the rows of 1 to 5.
    if (row.kind === 'group')
      return formRows(Array.from({ length: row.slots ?? row.max }, (_, at) => row.rows(at + 1)).flat())
    return row.kind === 'heading' || row.kind === 'fold' ? [] : [row]
  })

/** Removes numbers and units, which forms and views put in different places. */
const plainLabel = (label: string) => label.replace(/[(（].*?[)）]|\d+|\s/g, '')
/** Labels that are different in views and forms. */
const otherLabels: Record<string, string[]> = {
  GROUPMONITORINGSTAFF: ['群测人员', '群测群防人员'],
  GROUPMONITORINGSTAFFTEL: ['群测人员电话', '群测群防人员电话'],
  ZHDADDREASON: ['新增原因', '其他新增原因', '新增点原因'],
  FILLTABLEDATE: ['调查日期', '调查时间'],
  YJPX: ['应急排险', '应急排危险'],
  DISASTERUNITNAME: ['沟名', '名称'],
  THREATENPEOPLE: ['威胁人口', '威胁人数'],
  MAXWATERLEVEL: ['丰水位', '洪水位'],
  SCALELEVEL: ['灾害规模等级', '规模等级'],
  EARTHQUAKEINTENSITY: ['烈度', '地震烈度'],
  ACTFAULTDIRE: ['产状', '断层倾向'],
  ACTFAULTANGLE: ['产状', '断层倾角'],
  ACTFAULTBREAKAWAY: ['断距', '活动断距'],
  OTHERSITES: ['其它', '其他'],
  // The first label begins with a Greek letter.
  HOURMAXIMUMRAINFALL: ['Η时MAX', 'H时MAX'],
}
/**
 * Example: 威胁人口(人) and 威胁人数(人) differ even without their units, but match for THREATENPEOPLE
 * because `otherLabels` lists both.
 */
const sameLabel = (field: string, form: string, view: string) =>
  !form ||
  plainLabel(form) === plainLabel(view) ||
  [form, view].every((label) => otherLabels[field]?.includes(plainLabel(label)))

/** Fields that the form has and the view intentionally doesn't show, by hazard kind. */
const hidden: Record<string, string[]> = { 斜坡: ['VERIFYPEOPLE'] }

describe.each(forms.map((form) => [form.kind.name, form] as const))('%s', (kind, form) => {
  // A form without a view of its kind throws here, while the tests are still being collected.
  const shown = viewRows(views.find((view) => view.kind.name === kind)!.sections.flatMap(itemsOfSection))

  test('the survey view shows every value that the survey form can store, under a matching label', () => {
    const lost = formRows(allRows(form)).flatMap((row) =>
      writtenBy(row)
        .filter((field) => !hidden[kind]?.includes(field))
        .filter((field) => {
          // A row with options is tried with each known one. Other rows get a sample value that
          // must appear in the text.
          const options = 'from' in row ? knownOptions(row.from) : [{ key: '7.5', value: '7.5' }]
          const rows = shown.filter((one) => readBy(one).includes(field) && sameLabel(field, row.label, one.label))
          // A row without a label is a single check box. The view shows “yes” for it, not the text of its option.
          const expectedText = (value: string) => (row.label ? value : '')
          // Each option needs just one matching row, so rows with opposite conditions can cover a
          // field together.
          return !options.every(({ key, value }) =>
            rows.some((one) => {
              // The record holds only this field, so conditions on other fields see no value.
              // Checking `text` first matters for check boxes: their expected text is empty, and
              // every string includes that.
              const text = valueText(one, { [field]: key })
              return text && text.includes(expectedText(value))
            }),
          )
        })
        .map((field) => `${row.label} ${field}`),
    )
    expect(lost).toEqual([])
  })

  test('units of the survey form and view have powers of ten with a raised exponent', () => {
    const labels = [...formRows(allRows(form)), ...shown].map(({ label }) => label)
    // `\d` doesn't match a raised digit, so 10⁴m³ passes while 104m³ is reported.
    expect(labels.filter((label) => /10\dm/.test(label))).toEqual([])
  })
})

test.each(['滑坡', '崩塌'])(
  'if a record has suggested monitoring from two versions of the form, the view of a %s shows the newer one',
  (kind) => {
    const row = viewRows(views.find((view) => view.kind.name === kind)!.sections.flatMap(itemsOfSection)).find(
      ({ label }) => label === '监测建议',
    )!
    const own = { LANDSLIPMONITORSUGGESTION: '2,3', MONITORSUGGESTION: 'C,D' }
    // The older field holds A as well, so this fails if it wins over the newer ones or is added to
    // them.
    expect(valueText(row, { MONITORMEASURETYPE: 'A', ...own })).toBe('地面位移监测,深部位移监测')
    // Without the newer fields, the older one is used. Its code A means 定期目视巡查 here, but 雨情 in the
    // view of a debris flow.
    expect(valueText(row, { MONITORMEASURETYPE: 'A' })).toBe('定期目视巡查')
  },
)

// The cases cover digit codes without an answer, letter codes with answer A, and answer B, which
// wins over the stored code 0.
test.each([
  [{ MONITORMEASURETYPE: '0,2' }, '定期目视巡查,地面位移监测'],
  [{ MONITORMEASURETYPE: 'A,C', MONITORMEASURE: 'A' }, '雨情,专人值守'],
  [{ MONITORMEASURETYPE: '0', MONITORMEASURE: 'B' }, '无'],
])('the view of a debris flow shows the suggested monitoring of the record %j', (record, text) => {
  const lines = createViewLines(
    views.find(({ kind }) => kind.name === '泥石流')!.sections.flatMap(itemsOfSection),
    record,
  )
  // The array must have exactly one element, so this also fails if both rows of `selectedOrAnswer`
  // appear.
  expect(lines.filter((line) => 'label' in line && line.label === '监测建议')).toMatchObject([{ value: text }])
})

test('the view always has rows for seven signs of deformation, and for an eighth only if the record has one', () => {
  const labels = (record: Row) =>
    createViewLines(allDeformationSignRows, record).map((line) => 'label' in line && line.label)
  // Seven is the last number that must not bring up the eighth row.
  expect(labels({ DISTORTIONPLACE7: '后缘' })).not.toContain('部位8')
  expect(labels({ DISTORTIONPLACE8: '后缘' })).toContain('部位8')
})
