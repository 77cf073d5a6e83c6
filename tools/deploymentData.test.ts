/*
 * Checks the reader of the deployment data against real files in a temporary folder. Both files
 * are written in a valid form before each test. A test of a refusal then overwrites or deletes
 * just one of them, so the error can come only from that file, and its message must name it.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeEach, expect, test } from 'vitest'
import { readDeploymentData } from './deploymentData'

const folder = mkdtempSync(join(tmpdir(), 'data-'))
afterAll(() => rmSync(folder, { recursive: true }))

const write = (name: string, text: string) => writeFileSync(join(folder, `${name}.json`), text)
const success = (Result: unknown) => JSON.stringify({ Success: true, Result })
const codeLists = success({ LEVEL: { A: '大型', B: null }, EMPTY: null })
const point = {
  GUID: 'g1',
  UNIFIEDCODE: '530102010001',
  DISASTERNAME: '学校后山',
  LONGITUDE: 102.7,
  CREATEUSER: '李雷',
}
/**
 * The row with the code `null` is valid, because the reader only demands that the key exists, and
 * it counts towards `records`. It is missing only from the returned points.
 */
const hazardPoints = success({ rows: [point, { ...point, UNIFIEDCODE: null }], records: 2, total: 1, page: 1 })
beforeEach(() => {
  // The leading byte order mark makes `JSON.parse` fail unless the reader removes it first.
  write('codeLists', `\u{feff}${codeLists}`)
  write('hazardPoints', hazardPoints)
})

test('the data of a deployment has all code lists, and only the codes and keys of the points', () => {
  expect(readDeploymentData(folder)).toEqual({
    codeLists: { LEVEL: { A: '大型', B: null }, EMPTY: {} },
    points: [{ GUID: 'g1', UNIFIEDCODE: '530102010001' }],
  })
})

test.each([
  ['codeLists', '<!DOCTYPE html>', /can't be read as JSON/],
  ['codeLists', JSON.stringify({ Success: false, Message: '登录已失效', Result: null }), /登录已失效/],
  ['codeLists', 'null', /not the response to a successful call/],
  ['codeLists', success({ LEVEL: '没有权限' }), /another call/],
  ['codeLists', success({ LEVEL: {} }), /no entries/],
  ['codeLists', hazardPoints, /another call/],
  ['hazardPoints', codeLists, /another call/],
  ['hazardPoints', success([point]), /another call/],
  ['hazardPoints', success({ rows: [{ GUID: 'g1' }], records: 1 }), /another call/],
  ['hazardPoints', success({ rows: [point], records: 30 }), /only 1 of 30 points/],
])('the build refuses a file %s with the content %s', (name, text, message) => {
  write(name, text)
  expect(() => readDeploymentData(folder)).toThrow(message)
  expect(() => readDeploymentData(folder)).toThrow(`${name}.json`)
})

test('the build refuses a folder in which a file is missing', () => {
  // The next `beforeEach` would write the file again, so the deletion affects no other test.
  rmSync(join(folder, 'hazardPoints.json'))
  expect(() => readDeploymentData(folder)).toThrow('hazardPoints.json')
})
