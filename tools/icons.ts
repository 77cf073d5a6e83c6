/* The UI library brings a font of 240 icons: the build keeps those that the app or the library's components name. */
import { readFileSync, readdirSync } from 'node:fs'
import { join } from 'node:path'
import subsetFont from 'subset-font'
import type { Plugin } from 'vite'

const RULE = /\.van-icon-([\w-]+):before\{content:"\\([0-9a-f]+)"\}/g
const NAME = /(?<=['"`]|van-icon-)[a-z][a-z\d-]*(?=['"`\s])/g

/** All words of source files that could name an icon. */
export function words(folders: string[]): Set<string> {
  const found = new Set<string>()
  for (const folder of folders)
    for (const name of readdirSync(folder, { recursive: true, encoding: 'utf8' }))
      if (/\.(vue|ts|mjs|css|html)$/.test(name) && !name.endsWith('.d.ts'))
        for (const [word] of readFileSync(join(folder, name), 'utf8').matchAll(NAME)) found.add(word)
  return found
}

/** The style sheet of the icons with nothing but the named ones. */
export async function onlyIcons(sheet: string, names: ReadonlySet<string>): Promise<string> {
  const font = /url\("?data:font\/woff2[^,]*,([^)"]+)"?\)/.exec(sheet)?.[1]
  if (!font) throw new Error('The icon font is not where it was.')
  let signs = ''
  const rules = sheet.replace(RULE, (rule, name: string, code: string) => {
    if (!names.has(name)) return ''
    signs += String.fromCodePoint(parseInt(code, 16))
    return rule
  })
  const small = await subsetFont(Buffer.from(font, 'base64'), signs, { targetFormat: 'woff2' })
  // The library names a server of its makers as well, for browsers without this format.
  return rules.replace(/src:[^}]+/, `src:url(data:font/woff2;base64,${small.toString('base64')}) format("woff2")`)
}

export const iconsInUse = (folders: string[]): Plugin => ({
  name: 'icons-in-use',
  apply: 'build',
  enforce: 'pre',
  transform: {
    filter: { id: /\/vant\/es\/icon\/index\.css$/ },
    handler: (sheet) => onlyIcons(sheet, words(folders)),
  },
})
