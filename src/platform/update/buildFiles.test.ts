/*
 * Runs `isPageOfBuild` on short pieces of HTML, one per row, against a build of two files, and
 * compares the result with the row's last value.
 */
import { expect, test } from 'vitest'
import { isPageOfBuild } from './buildFiles'

/**
 * The slash at the end is needed: `isPageOfBuild` appends `assets/` and each file's `url` directly
 * to this text.
 */
const root = 'https://host.example/app/'
const files = ['assets/main-1.js', 'assets/map-1.js'].map((url) => ({ url, revision: null }))

// Links resolve against the row's second value. From `html/views/page.html`, `./assets/main-1.js`
// becomes `html/views/assets/main-1.js`, which is outside the root's `assets/`, so no name is left
// and the result is `false`.
test.each([
  ['accepts a page of this build', 'index.html', '<script src="./assets/main-1.js">', true],
  ['accepts the web page of a frame', 'html/views/page.html', '<link href="../../assets/map-1.js">', true],
  [
    'accepts a page into which a firewall has inserted a script',
    'index.html',
    '<script src="/guard/assets/watch.js"></script><script src="./assets/main-1.js">',
    true,
  ],
  ['accepts a page that a proxy has minified', 'index.html', '<script src=./assets/main-1.js?v=7></script>', true],
  [
    'refuses a page of another build',
    'index.html',
    '<link href="./assets/map-1.js"><script src="./assets/main-0.js">',
    false,
  ],
  [
    'refuses the start page in place of the web page of a frame',
    'html/views/page.html',
    '<script src="./assets/main-1.js">',
    false,
  ],
  [
    'refuses a maintenance page with a picture',
    'index.html',
    '<img src="/app/assets/logo.png"><h1>系统维护中</h1>',
    false,
  ],
  ['refuses a page without files', 'index.html', '<h1>系统维护中</h1>', false],
])('the service worker %s', (_, url, text, own) =>
  expect(isPageOfBuild(text, { url, revision: 'r' }, root, files)).toBe(own),
)
