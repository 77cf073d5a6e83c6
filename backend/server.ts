/* The stand-in server for development and tests. It provides the app, both back-ends, the media server, map tiles and
   messaging under one address. */
import { randomUUID } from 'node:crypto'
import { readdirSync, readFileSync } from 'node:fs'
import { createServer as listen, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import busboy from 'busboy'
import compression from 'compression'
import sirv from 'sirv'
import { createSeedAccounts } from './seed/accounts'
import { RefusedCallError, createFileResponse } from './reply'
import { TokenSessions } from './sessions'
import { settings } from './settings'
import { Store } from './store'
import { WebSocketServer } from 'ws'
import type { Account, Answer, Call, Failure, Family, Handler, Server, SocketHandler, Upload } from './types'

export interface Options {
  /** Folder of the built client. Without `dist` and `client`, the server provides only the back-ends, not the app. */
  dist?: string
  /** Serves the client from its sources instead of from `dist`. */
  client?: (req: IncomingMessage, res: ServerResponse, next: () => void) => void
  /** 0: any free port. */
  port?: number
  /** Address to listen on. By default other machines can't connect. */
  host?: string
  /** Records all calls for tests. */
  record?: boolean
}

export interface RecordedCall {
  method: string
  path: string
  query: Record<string, string>
  headers: IncomingMessage['headers']
  // eslint-disable-next-line @typescript-eslint/no-explicit-any
  body: any
}

export interface StandIn extends Server {
  origin: string
  /** Makes calls fail or respond late if their path or query contains `part`. These failures end at the next reset. */
  fail(part: string, failure: Failure): void
  /** Delays the next call whose path or query contains `part`, until the returned function is called. */
  hold(part: string, failure?: Failure): () => void
  /** Calls since the last reset whose path or query contains `part`, oldest first. Needs the option `record`. */
  calls(part: string): RecordedCall[]
  /** Largest upload in bytes. */
  maxUpload: number
  /** Restores the initial records and accounts, and removes all sessions and failures. */
  reset(): void
  close(): Promise<void>
}

interface Route {
  method: string
  pattern: RegExp
  /** Routes with a low rank are tried first. These have few placeholders. Patterns with '*' have the highest rank. */
  rank: number
  handler: Handler
}

const families = new URL('./families/', import.meta.url)
/**
 * The content security policy that nginx sends with the app. The stand-in also sends it, so that tests fail if the app
 * does something that the policy forbids.
 */
const policy = /Content-Security-Policy "(script-src [^"]+)"/.exec(
  readFileSync(new URL('../deploy/nginx.conf', import.meta.url), 'utf8'),
)![1]!
const text = { 'content-type': 'text/plain; charset=utf-8' }
const defaultMaxUpload = 50 * 1024 * 1024
const maxBody = 20 * 1024 * 1024

function compile(pattern: string): Pick<Route, 'pattern' | 'rank'> {
  const source = pattern
    .replace(/[.+?^${}()|[\]\\]/g, '\\$&')
    .replace(/:(\w+)/g, '(?<$1>[^/]+)')
    .replace('*', '(?<rest>.*)')
  const wild = pattern.indexOf('*')
  const params = pattern.split(':').length - 1
  return { pattern: new RegExp(`^${source}$`, 'i'), rank: wild < 0 ? params : 1000 - wild }
}

/** Parses a request body as JSON or as form fields. Tries JSON first, because some callers declare a wrong type. */
export function parseBody(raw: string, type: string): unknown {
  if (!raw) return {}
  try {
    const value: unknown = JSON.parse(raw)
    // Some callers send a record as JSON text within a JSON string.
    return typeof value === 'string' && /^\s*[{[]/.test(value) ? JSON.parse(value) : value
  } catch {
    if (!type.includes('urlencoded')) return raw
    const fields: Record<string, string | string[]> = {}
    for (const [key, value] of new URLSearchParams(raw)) {
      if (key.endsWith('[]')) fields[key.slice(0, -2)] = [...(fields[key.slice(0, -2)] ?? []), value]
      else if (!(key in fields)) fields[key] = value
    }
    return fields
  }
}

/** The path and decoded query of a call in lower case. `fail` and `calls` search in this text. */
const fullAddress = (path: string, query: Iterable<[string, string]>) =>
  `${path}?${[...query].map((pair) => pair.join('=')).join('&')}`.toLowerCase()

class TooLarge extends Error {}

function readForm(req: IncomingMessage, limit: number): Promise<{ body: Record<string, string>; uploads: Upload[] }> {
  return new Promise((done, failed) => {
    const body: Record<string, string> = {}
    const uploads: Upload[] = []
    const form = busboy({ headers: req.headers, defParamCharset: 'utf8', limits: { fileSize: limit, files: 20 } })
    form.on('field', (name, value) => {
      if (!(name in body)) body[name] = value
    })
    form.on('file', (field, file, info) => {
      const parts: Buffer[] = []
      file.on('data', (part: Buffer) => parts.push(part))
      file.on('limit', () => {
        file.resume()
        failed(new TooLarge())
      })
      file.on('end', () =>
        uploads.push({ field, name: info.filename ?? '', type: info.mimeType, data: Buffer.concat(parts) }),
      )
    })
    form.on('close', () => done({ body, uploads }))
    form.on('error', failed)
    req.on('aborted', () => failed(new Error('aborted')))
    req.pipe(form)
  })
}

async function readText(req: IncomingMessage): Promise<string> {
  const parts: Buffer[] = []
  let size = 0
  for await (const part of req as AsyncIterable<Buffer>) {
    size += part.length
    if (size <= maxBody) parts.push(part)
  }
  if (size > maxBody) throw new TooLarge()
  return Buffer.concat(parts).toString('utf8')
}

const wait = (ms: number) => new Promise((done) => setTimeout(done, ms))

export async function createServer(options: Options = {}): Promise<StandIn> {
  const routes: Route[] = []
  const sockets = new Map<string, SocketHandler>()
  const seeds: ((store: Store) => void)[] = []
  const sessions = new TokenSessions()
  let files = new Map<string, Upload>()
  let failures: { part: string; failure: Failure; left: number }[] = []
  let seen: RecordedCall[] = []

  const server: StandIn = {
    origin: '',
    store: new Store(),
    accounts: [],
    sessions,
    maxUpload: defaultMaxUpload,
    on(method, pattern, handler) {
      const route = { method, ...compile(pattern), handler }
      if (routes.some((r) => r.method === method && r.pattern.source === route.pattern.source))
        throw new Error(`${method} ${pattern} is answered twice`)
      routes.push(route)
    },
    onSocket(path, handler) {
      sockets.set(path, handler)
    },
    seed(fill) {
      seeds.push(fill)
    },
    keepFile(file, folder = 'upload') {
      const extension = file.name.match(/\.\w{1,8}$/)?.[0].toLowerCase() ?? ''
      const path = `bladex/${folder}/${randomUUID()}${extension}`
      files.set(path, file)
      return path
    },
    fail(part, failure) {
      failures.unshift({ part: part.toLowerCase(), failure, left: failure.times ?? Infinity })
    },
    hold(part, failure) {
      let end = () => {}
      const delay = new Promise<void>((resolve) => (end = resolve))
      server.fail(part, { times: 1, ...failure, delay })
      return end
    },
    calls: (part) =>
      seen.filter((call) => fullAddress(call.path, Object.entries(call.query)).includes(part.toLowerCase())),
    reset() {
      server.store.clear()
      server.accounts.splice(0, Infinity, ...createSeedAccounts())
      server.maxUpload = defaultMaxUpload
      sessions.clear()
      files = new Map()
      failures = []
      seen = []
      for (const fill of seeds) fill(server.store)
    },
    close: () =>
      new Promise((done) => {
        for (const socket of upgrade.clients) socket.terminate()
        http.close(() => done())
        http.closeAllConnections()
      }),
  }

  server.on('GET', '/settings.json', () => ({ headers: { 'cache-control': 'no-store' }, json: settings }))
  server.on('GET', '/mediaminio/*', (c) => {
    const file = files.get(c.param.rest)
    if (!file) return { status: 404, raw: '' }
    return createFileResponse(file)
  })
  for (const name of readdirSync(families).sort()) {
    if (!/\.ts$/.test(name) || /\.test\.ts$/.test(name)) continue
    const family = (await import(new URL(name, families).href)) as { default?: Family }
    if (!family.default) throw new Error(`backend/families/${name} has no default export`)
    family.default(server)
  }
  routes.sort((a, b) => a.rank - b.rank)
  server.reset()

  function callerOf(header: Call['header']): Pick<Call, 'account' | 'hazard'> {
    const bearer = header('blade-auth') || header('token')
    const byHazard = sessions.byHazardToken(header('authorization'))
    const account: Account | undefined = byHazard ?? (bearer ? sessions.byBearer(bearer) : undefined)
    return { account, hazard: Boolean(byHazard) }
  }

  async function answer(req: IncomingMessage, url: URL, path: string): Promise<Answer | 'static' | 'silent'> {
    const method = req.method ?? 'GET'
    const header = (name: string) => String(req.headers[name.toLowerCase()] ?? '')
    const type = header('content-type')
    const form = type.startsWith('multipart/')
      ? await readForm(req, server.maxUpload)
      : { body: method === 'GET' ? {} : parseBody(await readText(req), type), uploads: [] }

    if (options.record)
      seen.push({ method, path, query: Object.fromEntries(url.searchParams), headers: req.headers, body: form.body })

    const address = fullAddress(path, url.searchParams)
    const hit = failures.find((f) => f.left > 0 && address.includes(f.part))
    if (hit) {
      hit.left--
      const { status, json, text: message, silent, delay } = hit.failure
      await (typeof delay === 'number' ? wait(delay) : delay)
      if (silent) return 'silent'
      if (message !== undefined) return { status, headers: text, raw: message }
      if (json !== undefined || status) return { status, json: json ?? { code: status, success: false, msg: '' } }
    }

    for (const route of routes) {
      if (route.method !== 'ANY' && route.method !== method) continue
      const match = route.pattern.exec(path)
      if (!match) continue
      const fields = new Map<string, string>()
      if (form.body && typeof form.body === 'object')
        for (const [key, value] of Object.entries(form.body))
          if (typeof value !== 'object') fields.set(key.toLowerCase(), String(value))
      const first = new Map<string, string>()
      for (const [key, value] of url.searchParams)
        if (!first.has(key.toLowerCase())) first.set(key.toLowerCase(), value)
      return route.handler({
        method,
        path,
        param: { ...match.groups },
        query: (key) => first.get(key.toLowerCase()) ?? fields.get(key.toLowerCase()) ?? '',
        queries: url.searchParams,
        header,
        body: form.body,
        uploads: form.uploads,
        ...callerOf(header),
        origin: `${header('x-forwarded-proto') || 'http'}://${header('x-forwarded-host') || header('host')}`,
      })
    }
    return 'static'
  }

  const built = options.dist
    ? sirv(options.dist, {
        etag: true,
        setHeaders(res, path) {
          if (path.startsWith('/assets/')) return res.setHeader('cache-control', 'public, max-age=31536000, immutable')
          const { host = '', 'x-forwarded-host': front = host } = res.req.headers
          res.setHeader('content-security-policy', policy.replaceAll('$http_host', String(front)))
          res.setHeader('cache-control', 'no-cache')
        },
      })
    : undefined
  const client = options.client ?? built
  // Tests don't need compression, which takes time.
  const compress = compression({ filter: (req, res) => !options.record && compression.filter(req, res) })

  async function serve(req: IncomingMessage, res: ServerResponse) {
    res.setHeader('access-control-allow-origin', req.headers.origin ?? '*')
    res.setHeader('vary', 'Origin')
    if (req.method === 'OPTIONS') {
      res.setHeader('access-control-allow-methods', 'GET, POST, DELETE')
      res.setHeader('access-control-allow-headers', req.headers['access-control-request-headers'] ?? '*')
      res.setHeader('access-control-max-age', '600')
      return res.writeHead(204).end()
    }
    // Some paths begin with two slashes, because the client joins an origin that ends with a slash and a path.
    const url = new URL(`http://here/${(req.url ?? '').replace(/^\/+/, '')}`)
    let reply: Answer | 'static' | 'silent'
    try {
      reply = await answer(req, url, decodeURIComponent(url.pathname))
    } catch (error) {
      if (error instanceof RefusedCallError) reply = error.answer
      else if (error instanceof TooLarge) reply = { status: 413, json: { code: 413, success: false, msg: '文件过大' } }
      else if (error instanceof URIError) reply = { status: 400, json: { code: 400, success: false, msg: '' } }
      else {
        if (!res.destroyed) console.error(`${req.method} ${url.pathname}`, error)
        reply = { status: 500, json: { code: 500, success: false, Success: false, msg: '服务器内部错误' } }
      }
    }
    if (reply === 'silent') {
      // Send an invalid response. If the server only closed the connection, the browser could repeat the request
      // itself.
      req.socket.end('no answer\r\n\r\n')
      return
    }
    if (reply === 'static') {
      if (client && (req.method === 'GET' || req.method === 'HEAD')) {
        req.url = url.pathname + url.search
        return client(req, res, () => void res.writeHead(404, text).end('Not found'))
      }
      return res.writeHead(404, text).end('Not found')
    }
    res.statusCode = reply.status ?? 200
    for (const [name, value] of Object.entries(reply.headers ?? {})) res.setHeader(name, value)
    if (reply.raw === undefined) res.setHeader('content-type', 'application/json; charset=utf-8')
    const body = reply.raw ?? JSON.stringify(reply.json ?? null)
    // Set this header explicitly: behind the compression middleware Node doesn't add it.
    res.setHeader('content-length', Buffer.byteLength(body))
    res.end(body)
  }

  const http = listen((req, res) => {
    compress(req as never, res as never, () => void serve(req, res))
  })
  const upgrade = new WebSocketServer({ noServer: true, maxPayload: 1024 * 1024 })
  http.on('upgrade', (req, socket, head) => {
    const handler = sockets.get(`/${(req.url ?? '').replace(/^\/+|\?.*$/g, '')}`)
    if (handler) upgrade.handleUpgrade(req, socket, head, handler)
    else socket.destroy()
  })
  await new Promise<void>((done, failed) => {
    http.once('error', failed)
    http.listen(options.port ?? 0, options.host ?? '127.0.0.1', done)
  })
  // Not `localhost`: a browser may prefer its address `[::1]`, on which another program may listen.
  server.origin = `http://127.0.0.1:${(http.address() as AddressInfo).port}`
  return server
}
