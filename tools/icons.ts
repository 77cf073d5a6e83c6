/* Reduces Vant's icon font, which has 240 icons, to the icons that the app or Vant's components use. */
import { readFileSync, readdirSync } from 'node:fs'
import { join } from 'node:path'
import subsetFont from 'subset-font'
import type { Plugin } from 'vite'

const ICON_RULE = /\.van-icon-([\w-]+):before\{content:"\\([0-9a-f]+)"\}/g
const POSSIBLE_NAME = /(?<=['"`]|van-icon-)[a-z][a-z\d-]*(?=['"`\s])/g

/** Returns all words in the source files that could be the name of an icon. */
export function findPossibleIconNames(folders: string[]): Set<string> {
  const found = new Set<string>()
  for (const folder of folders)
    for (const name of readdirSync(folder, { recursive: true, encoding: 'utf8' }))
      if (/\.(vue|ts|mjs|css|html)$/.test(name) && !name.endsWith('.d.ts'))
        for (const [word] of readFileSync(join(folder, name), 'utf8').matchAll(POSSIBLE_NAME)) found.add(word)
  return found
}

/** Returns Vant's style sheet for icons, reduced to the icons with these names. The sheet contains the font. */
export async function reduceIconStyleSheet(sheet: string, names: ReadonlySet<string>): Promise<string> {
  const font = /url\("?data:font\/woff2[^,]*,([^)"]+)"?\)/.exec(sheet)?.[1]
  if (!font) throw new Error('The icon font is not where it was.')
  let characters = ''
  const rules = sheet.replace(ICON_RULE, (rule, name: string, code: string) => {
    if (!names.has(name)) return ''
    characters += String.fromCodePoint(parseInt(code, 16))
    return rule
  })
  const subset = await subsetFont(Buffer.from(font, 'base64'), characters, { targetFormat: 'woff2' })
  // Remove the second address of the font, which belongs to an external server. Only browsers without WOFF2 need it.
  return rules.replace(/src:[^}]+/, `src:url(data:font/woff2;base64,${subset.toString('base64')}) format("woff2")`)
}

export const createIconSubsetPlugin = (folders: string[]): Plugin => ({
  name: 'icons-in-use',
  apply: 'build',
  enforce: 'pre',
  transform: {
    filter: { id: /\/vant\/es\/icon\/index\.css$/ },
    handler: (sheet) => reduceIconStyleSheet(sheet, findPossibleIconNames(folders)),
  },
})
