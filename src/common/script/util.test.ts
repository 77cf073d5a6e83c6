/*
 * Pins the results that the rest of the client relies on from the shared helpers: input rules,
 * local dates, file addresses, tokens, encryption, record copying and positions. Most cases go
 * through `util`; dates, digests, code comparison and distances are also called directly. The
 * helpers run for real, and only the configuration is replaced. The clock is frozen in the date
 * group alone, so cases elsewhere must not depend on the current day.
 */
import { createDecipheriv } from 'node:crypto'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { md5 } from './digest'
import { metresBetween } from './distance'
import { dayText, parseLocalDate, readServerTime, timeText } from '@/core/dates'
import { isSameCode } from './sameCode'
import { util } from './util'

// Vitest moves this call above the imports, so `util` reads these values. `miniourl` and
// `miniOUrl` differ only in case but must hold different addresses, because one is replaced by the
// other. The cipher key needs 16 characters for AES-128.
vi.mock('@/static/config/systemConfig', () => ({
  systemConfig: {
    mode: 'live',
    baseUrl: 'http://app.test:8080/',
    miniOUrl: 'https://10.0.0.1/mediaminio/',
    miniourl: 'https://files.test/mediaminio/',
    cipherKey: '0123456789abcdef',
  },
}))

describe('input rules', () => {
  // `true` means too weak. "!abcdefg1" fails because a special character counts only after another
  // character, while the final capital in "abcdefg1A" counts as special. "abcde1!" has all three
  // classes but only 7 characters; one more letter makes it pass.
  it.each([
    ['', true],
    ['abcdefg1', true],
    ['abcdefg1!', false],
    ['!abcdefg1', true],
    ['abcdefg1A', false],
    ['Abcdefgh1', true],
    ['abcde1!', true],
    ['abcdef1!', false],
  ])('the password "%s" is too weak: %s', (text, weak) => expect(util.checkPassword(text)).toBe(weak))

  it.each([
    ['13800000000', true],
    ['12800000000', false],
    ['1380000000', false],
    ['138000000000', false],
  ])('the mobile number %s is valid: %s', (text, ok) => expect(util.isPoneAvailable(text)).toBe(ok))

  // Only the layout is checked, so 31 February passes in the first row. The others fail for a
  // lower-case x, a year starting with 17, month 13 and day 32.
  it.each([
    ['11010119900231123X', true],
    ['11010119900231123x', false],
    ['110101179902311234', false],
    ['110101199013011234', false],
    ['110101199001321234', false],
  ])('the identity number %s is valid: %s', (text, ok) => expect(util.checkSFZ(text)).toBe(ok))
})

describe('dates are local', () => {
  // Months count from 0, so this is 5 February of a leap year. The date is built from local parts,
  // which keeps the expected texts the same in every time zone.
  beforeEach(() => vi.useFakeTimers({ now: new Date(2024, 1, 5, 8, 9, 10) }))
  afterEach(() => vi.useRealTimers())

  it('the date functions return the current date, time and month, each in its own format', () => {
    expect(util.getDateStr()).toBe('2024-02-05 08:09:10')
    expect(util.getChineseStr(true)).toBe('2024年02月05日')
    expect(util.getChineseStr()).toBe('08:09')
    expect(util.getCurrentMonthFirstDay()).toBe('2024-02-01')
    expect(util.getCurrentMonthLastDay()).toBe('2024-02-29')
  })

  // An empty date means today, but an unreadable one gives an empty text. The time of day is
  // dropped before the days are added, so half past midnight on 1 March minus 1 gives 29 February.
  it.each([
    ['2024-02-28', 1, '2024-02-29'],
    ['', 0, '2024-02-05'],
    ['', -7, '2024-01-29'],
    ['2024/03/01 00:30:00', -1, '2024-02-29'],
    ['no date', 1, ''],
  ])('the date "%s" plus %i days is "%s"', (from, days, to) => expect(util.getNearDay(from, days)).toBe(to))

  it('dates are read in several notations, and an invalid date gives `undefined` or an empty text', () => {
    expect(util.dateLater('2024-03-03')).toEqual({ time: '2024-03-03', week: '星期日' })
    expect(parseLocalDate('2024-05-01 09:00:00')).toEqual(new Date(2024, 4, 1, 9))
    // A date without a time must be local midnight. `new Date` would read this text as UTC, which
    // is the previous day west of Greenwich.
    expect(parseLocalDate('2024-05-01')).toEqual(new Date(2024, 4, 1))
    expect(parseLocalDate('2024-05-01T01:00:00Z')).toEqual(new Date(Date.UTC(2024, 4, 1, 1)))
    expect(timeText('2024/5/1 9:05')).toBe('2024-05-01 09:05:00')
    // 29 February 2023 must be rejected, not rolled over to 1 March as the `Date` constructor does
    // with numeric parts.
    for (const bad of ['', 'soon', '2023-02-29', '2024-13-01', undefined, null, NaN])
      expect([parseLocalDate(bad), readServerTime(bad)]).toEqual([undefined, undefined])
    expect(dayText('soon')).toBe('')
  })
})

describe('addresses and tokens', () => {
  // A path with "bladex" near its start belongs to the file store, and other relative paths to the
  // app server. A full address keeps its host unless it contains `miniourl`. The last row turns a
  // backslash into a slash before repeated slashes are removed.
  it.each([
    ['', ''],
    ['bladex/upload/a.png', 'https://10.0.0.1/mediaminio/bladex/upload/a.png'],
    ['/upload//a.png', 'http://app.test:8080/upload/a.png'],
    ['https://files.test/mediaminio/a//b.png/', 'https://10.0.0.1/mediaminio/a/b.png'],
    ['http:\\/other.test//x.png', 'http://other.test/x.png'],
  ])('the file "%s" is shown from the address "%s"', (path, address) => expect(util.GetminiOUrl(path)).toBe(address))

  it('query parameters are encoded and added to an address', () => {
    expect(util.appendQueryParams('/p?x=1', { a: 'b c&d' })).toBe('/p?x=1&a=b%20c%26d')
    expect(util.appendQueryParams('/p', {})).toBe('/p?')
  })

  it('a token of any length is decoded, including its Chinese names', () => {
    const part = (value: object) => Buffer.from(JSON.stringify(value)).toString('base64url')
    // The names give payloads of 30, 25 and 26 bytes, so each possible length of the last Base64
    // group occurs. The last name also puts "_" into the payload, a character that plain Base64
    // lacks.
    for (const user_name of ['张三', 'a', 'ab', 'abc>?~']) {
      const token = `${part({ alg: 'HS256' })}.${part({ exp: 1, user_name })}.x`
      expect(util.jwtDecode(token)).toEqual({ exp: 1, user_name })
      expect(util.jwtDecode(token, { header: true })).toEqual({ alg: 'HS256' })
    }
    expect(() => util.jwtDecode('a.abcde.b')).toThrow('base64 string is not of the correct length')
    expect(() => util.jwtDecode('')).toThrow()
  })

  it('the server can decrypt what the app has encrypted, even a large picture', () => {
    // The encrypted text has 300,016 bytes, so `base64` must join ten pieces of at most 32,768
    // bytes. The two Chinese characters show that the text is encoded as UTF-8.
    const text = `照片${'x'.repeat(300_000)}`
    const server = createDecipheriv('aes-128-cbc', '0123456789abcdef', '0123456789abcdef')
    expect(server.update(util.encrypt(text), 'base64', 'utf8') + server.final('utf8')).toBe(text)
    expect(md5('123456')).toBe('e10adc3949ba59abbe56e057f20f883e')
  })
})

describe('records', () => {
  it('`diff` returns a record with exactly the keys of the template', () => {
    expect(util.diff({ A: 1, B: 2 }, { B: 5, C: 9 })).toEqual({ A: 1, B: 5 })
    // Every object inherits `toString`, so a check with `in` would copy the inherited function
    // instead of keeping the template's value.
    expect(util.diff({ toString: '' }, {})).toEqual({ toString: '' })
  })

  it('`deepCopy` copies lists and records, and shares all other values', () => {
    const when = new Date()
    const from = { list: [{ n: 1 }], when }
    const copy = util.deepCopy(from)
    copy.list[0].n = 2
    expect(from.list[0].n).toBe(1)
    expect(copy.when).toBe(when)
  })

  it('each new record key is different, and consists of five groups of hexadecimal digits', () => {
    // The digit at index 16 is fixed at 4, and the one at index 20 is limited to 8, 9, a or b: 16
    // + 1 + 3 + 1 + 15 = 36.
    expect(util.uuid()).toMatch(/^[\da-f]{16}4[\da-f]{3}[89ab][\da-f]{15}$/)
    expect(util.NewGuid()).toMatch(/^[\da-f]{8}(-[\da-f]{4}){3}-[\da-f]{12}$/)
    expect(util.NewGuid()).not.toBe(util.NewGuid())
  })

  it('a code as a number equals the same code as text, and a missing code does not equal 0', () => {
    expect(isSameCode(4, '4')).toBe(true)
    // With `==`, an empty text would equal 0.
    expect(isSameCode('', 0)).toBe(false)
    expect(isSameCode(null, '0')).toBe(false)
  })
})

describe('positions', () => {
  it('a GCJ-02 position of the map provider is converted to WGS-84', () => {
    const [longitude, latitude] = util.gcj02towgs84({ longitude: 116.404, latitude: 39.915 })
    expect(longitude).toBeCloseTo(116.39775, 4)
    expect(latitude).toBeCloseTo(39.9136, 4)
  })

  it('the distance between two positions is `undefined` if one of them is invalid', () => {
    const site = { longitude: '104.06', latitude: '30.67' }
    // The precision -1 allows a deviation of 5 metres. Text and numbers are mixed on purpose, as
    // both must work.
    expect(metresBetween(site, { longitude: 104.06, latitude: 30.706 })).toBeCloseTo(4003, -1)
    for (const bad of [
      undefined,
      {},
      { longitude: '', latitude: '' },
      { longitude: 'x', latitude: 30 },
      { longitude: 500, latitude: 30 },
    ])
      expect(metresBetween(site, bad)).toBeUndefined()
  })
})
