/*
 * Checks `isOwnPage` with one piece of HTML per row: names outside the app's `assets/` don't
 * count, and the others must all be in `files`.
 */
import { expect, test } from 'vitest'
import { isOwnPage } from './files'

const root = 'https://host.example/app/'
const files = ['assets/main-1.js', 'assets/map-1.js'].map((url) => ({ url, revision: null }))

// `/guard/assets/watch.js` is dropped because it lies outside `/app/`, but `/app/assets/logo.png`
// is kept and is not in `files`, so that page is refused. A name ends before `?`, so
// `main-1.js?v=7` matches `main-1.js`.
test.each([
  ['a page of this build', 'index.html', '<script src="./assets/main-1.js">', true],
  ['that of a frame', 'html/views/page.html', '<link href="../../assets/map-1.js">', true],
  [
    'one that a firewall has written into',
    'index.html',
    '<script src="/guard/assets/watch.js"></script><script src="./assets/main-1.js">',
    true,
  ],
  ['one that was made shorter on its way', 'index.html', '<script src=./assets/main-1.js?v=7></script>', true],
  ['one of another build', 'index.html', '<link href="./assets/map-1.js"><script src="./assets/main-0.js">', false],
  ['the start page in place of a frame', 'html/views/page.html', '<script src="./assets/main-1.js">', false],
  ['a page of maintenance', 'index.html', '<img src="/app/assets/logo.png"><h1>系统维护中</h1>', false],
  ['one without files', 'index.html', '<h1>系统维护中</h1>', false],
])('%s', (_, url, text, own) => expect(isOwnPage(text, { url, revision: 'r' }, root, files)).toBe(own))
