import { createServer, type IncomingMessage, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { http } from './http'

let server: Server
let origin: string
let received: { url?: string; headers: IncomingMessage['headers']; body: string }

beforeAll(async () => {
  server = createServer(async (req, res) => {
    let body = ''
    for await (const part of req) body += part
    received = { url: req.url, headers: req.headers, body }
    if (req.url === '/never') return
    res.statusCode = req.url === '/broken' ? 500 : 200
    res.end({ '/broken': '<html>oops</html>', '/page': '\n<!DOCTYPE html>维护中' }[req.url!] ?? '{"code":200}')
  })
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done))
  origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
})
afterAll(() => {
  server.closeAllConnections()
  server.close()
})

test('a GET request encodes each value once and leaves out undefined values', async () => {
  const data = { name: 'a&b+c', none: undefined, empty: '', filter: { KIND: '滑坡' }, page: 1 }
  const reply = await http.request({ url: `${origin}/list?x=1`, method: 'GET', data })
  expect(reply).toMatchObject({ statusCode: 200, data: { code: 200 } })
  const query = new URL(received.url!, origin).searchParams
  expect([...query]).toEqual([
    ['x', '1'],
    ['name', 'a&b+c'],
    ['empty', ''],
    ['filter', '{"KIND":"滑坡"}'],
    ['page', '1'],
  ])
})

test.each([
  [{ data: { a: [1] } }, '{"a":[1]}', 'application/json'],
  [{ data: { a: '1+1', b: null }, form: true }, 'a=1%2B1', 'application/x-www-form-urlencoded'],
  [{ data: '["key"]' }, '["key"]', 'application/json'],
])('a POST request sends %j with the right body and content type', async (call, body, type) => {
  await http.request({ url: `${origin}/save`, method: 'POST', ...call })
  expect(received.body).toBe(body)
  expect(received.headers['content-type']).toContain(type)
})

test('a captcha that the user types in Chinese can be sent in a header', async () => {
  const header = { 'Captcha-Code': '验1' }
  expect(await http.request({ url: `${origin}/`, method: 'POST', data: {}, header })).toBeTruthy()
  expect(decodeURIComponent(String(received.headers['captcha-code']))).toBe('验1')
})

test('a response with an error status is returned, but a failed connection gives `undefined`', async () => {
  const ask = (url: string) => http.request({ url, method: 'GET', timeout: 200 })
  expect(await ask(`${origin}/broken`)).toMatchObject({ statusCode: 500, data: '<html>oops</html>' })
  expect(await ask(`${origin}/page`)).toMatchObject({ statusCode: 503 })
  expect(await ask(`${origin}/never`)).toBeUndefined()
  expect(await ask('http://127.0.0.1:1/')).toBeUndefined()
})
