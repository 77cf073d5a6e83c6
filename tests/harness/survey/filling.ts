/* Fills in a survey form row by row, with another value in each row, and reads what the form shows. */
import { nextTick } from 'vue'
import type { Row } from '@/platform/types'
import { fieldsOf, knownOptions, rowsOfSection, type FormRow } from '@/record/form/table'
import { kindByName } from '@/hazard/kinds'
import { loadSurveyFormTable } from '@/hazard/survey/loadSurveyFormTable'

const tableOf = (kind: string) => loadSurveyFormTable(kindByName(kind)!)

const form = () => [...document.querySelectorAll<HTMLElement>('.record-form')].at(-1)!
/** Waits until a tap has taken effect, even if the change is not drawn yet. */
const nextTask = () => new Promise((done) => setTimeout(done))

function typeText(input: HTMLInputElement, text: string): string {
  input.value = text
  input.dispatchEvent(new Event('input', { bubbles: true }))
  return input.value
}
const usedSheets = new WeakSet<Element>()
/** Taps a row and returns the sheet that opens. Ignores sheets of other rows, which may still be closing. */
async function sheetOf(row: HTMLElement): Promise<HTMLElement> {
  row.click()
  for (let turns = 0; turns < 50; turns++) {
    await nextTask()
    const sheet = [...document.querySelectorAll<HTMLElement>('.over')].find((one) => !usedSheets.has(one))
    if (!sheet?.querySelector('.over-head')) continue
    usedSheets.add(sheet)
    return sheet
  }
  throw new Error(`Nothing opens at ${row.dataset.field}`)
}
const confirm = (sheet: HTMLElement) => sheet.querySelector<HTMLElement>('.over-head button:last-child')!.click()

let count = 0
/** Fills in a row and returns the values of its fields, or an empty object for a read-only row. */
async function fillRow(row: FormRow, rowElement: HTMLElement): Promise<Row> {
  const n = ++count
  const fields = fieldsOf(row)
  const [field] = fields
  if (row.kind === 'shown' || ('disabled' in row && row.disabled)) return {}
  if (rowElement.querySelector('.form-row.disabled') || rowElement.matches('.disabled'))
    throw new Error(`${field} is locked`)
  if ('from' in row) {
    const options = knownOptions(row.from)
    const chosen = options[n % options.length]
    const others = row.kind === 'many' || row.kind === 'checks' ? [options.at(-1)!] : []
    const codes = options.filter((option) => option === chosen || others.includes(option)).map(({ key }) => key)
    if (row.kind === 'radio' || row.kind === 'checks')
      for (const box of rowElement.querySelectorAll('input'))
        if (codes.includes(options[[...rowElement.querySelectorAll('input')].indexOf(box)].key) !== box.checked)
          box.click()
    if (row.kind === 'pick' || row.kind === 'many') {
      const sheet = await sheetOf(rowElement)
      for (const code of codes)
        sheet.querySelectorAll<HTMLElement>('[role=option]')[options.findIndex(({ key }) => key === code)].click()
      if (row.kind === 'many') confirm(sheet)
    }
    return { [field]: codes.join(',') }
  }
  const inputs = [...rowElement.querySelectorAll<HTMLInputElement>('input, textarea')]
  if (row.kind === 'date' && !inputs.length) {
    confirm(await sheetOf(rowElement))
    await nextTick()
    return { [field]: rowElement.querySelector('button.value')!.textContent!.trim() }
  }
  if (row.kind === 'date') return { [field]: typeText(inputs[0], `2024-03-${10 + (n % 20)}`) }
  // The form warns about an invalid position, so enter a number that is valid as longitude and latitude.
  if (row.kind === 'own' && row.warnAbout) return { [field]: typeText(inputs[0], `${n % 90}.5`) }
  const text = { numeric: `${n}`, decimal: `${n}.5`, tel: `${n}`, text: '', '': '' }[inputs[0].inputMode] || `填${n}`
  return Object.fromEntries(fields.map((name, i) => [name, typeText(inputs[i], text + i)]))
}

async function fillRows(rows: FormRow[], box: HTMLElement): Promise<Row> {
  const filled: Row = {}
  for (const row of rows) {
    if (row.kind === 'heading' || ['UNIFIEDCODE', 'TOWNNAME', 'ZHDADDREASON'].includes(fieldsOf(row)[0])) continue
    if (row.kind === 'fold') {
      const label = [...box.querySelectorAll('label')].find((one) => one.textContent!.trim() === row.label)!
      if (!label.querySelector('input')!.checked) label.click()
      await nextTick()
      Object.assign(filled, await fillRows(row.rows, box))
    } else if (row.kind === 'group') {
      const head = [...box.querySelectorAll('.group-heading')].find((one) =>
        one.textContent!.trim().startsWith(row.label),
      )!
      for (let n = 1; n <= row.max; n++) {
        if (!box.querySelector(`[data-field~="${fieldsOf(row.rows(n)[0])[0] ?? fieldsOf(row.rows(n)[1])[0]}"]`))
          head.querySelector('button')!.click()
        await nextTick()
        Object.assign(filled, await fillRows(row.rows(n), box))
      }
    } else {
      const rowElement = box.querySelector<HTMLElement>(`[data-field="${fieldsOf(row).join(' ')}"]`)
      // Skip a row that the form shows only for a certain value of another row.
      if (!rowElement && row.when) continue
      if (!rowElement) throw new Error(`${fieldsOf(row)} is not on the screen`)
      Object.assign(filled, await fillRow(row, rowElement))
      await nextTick()
    }
  }
  return filled
}

/** Fills in every row except the code, the town and the reason for adding the point. Returns the values. */
export async function fillForm(kind: string): Promise<Row> {
  document.querySelectorAll('.over').forEach((sheet) => usedSheets.add(sheet))
  const filled: Row = {}
  for (const section of (await tableOf(kind)).sections)
    Object.assign(filled, await fillRows(rowsOfSection(section), await open(section.title)))
  return filled
}
async function open(title: string): Promise<HTMLElement> {
  const head = [...form().querySelectorAll<HTMLElement>('.panel-head')].find(
    (one) => one.textContent!.trim() === title,
  )!
  if (head.ariaExpanded !== 'true') head.click()
  await nextTask()
  return head.nextElementSibling as HTMLElement
}

/** Returns what each row of the form shows now. */
export async function readForm(kind: string): Promise<Row> {
  const shown: Row = {}
  for (const { title } of (await tableOf(kind)).sections) {
    const box = await open(title)
    for (const tick of box.querySelectorAll<HTMLInputElement>(
      '.fold-rows > .form-row:first-child [type=checkbox]:not(:checked)',
    ))
      tick.click()
    await nextTick()
    for (const row of box.querySelectorAll<HTMLElement>('[data-field]')) {
      const inputs = [...row.querySelectorAll<HTMLInputElement>('input, textarea')]
      const boxes = inputs.some(({ type }) => /radio|checkbox/.test(type))
      shown[`${title} ${row.dataset.field}`] = boxes
        ? inputs.map(({ checked }) => checked).join()
        : inputs.map(({ value }) => value).join() || row.querySelector('.value')?.textContent?.trim() || undefined
    }
  }
  return shown
}
