/*
 * Pins down both ways to build a page's query: parsing an address, which decodes it, and
 * converting an object's values, which doesn't.
 */
import { expect, test } from 'vitest'
import { readAddress, toQueryObject } from './address'

// A second decoding would turn %25 into %. The bare % in 100% can't be decoded, so that value
// stays as written.
test.each([
  ['/pages/login/login', 'pages/login/login', {}],
  ['pages/x?name=%E6%BB%91%E5%9D%A1&empty=&a=b=c', 'pages/x', { name: '滑坡', empty: '', a: 'b=c' }],
  ['pages/x?rate=100%&sum=1+2', 'pages/x', { rate: '100%', sum: '1+2' }],
  ['pages/x?twice=%2525', 'pages/x', { twice: '%25' }],
])('the address %s is split into a route and a query, and decoded only once', (url, route, query) => {
  expect(readAddress(url)).toEqual({ route, query })
})

test('query values are converted to text, and null and undefined are left out', () => {
  // Falsy values such as 0 and false must survive.
  expect(toQueryObject({ a: 0, b: '', c: null, d: undefined, e: { f: [1] }, g: false, h: '50%25' })).toEqual({
    a: '0',
    b: '',
    e: '{"f":[1]}',
    g: 'false',
    h: '50%25',
  })
})
