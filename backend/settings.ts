/* The stand-in runs on the example that comes with the app. Addresses are relative: the client takes them on its own origin. */
import { readFileSync } from 'node:fs'

const example = new URL('../deploy/settings.example.json', import.meta.url)

export const settings = JSON.parse(readFileSync(example, 'utf8')) as Record<string, string>

/** What client and server must share. */
export const shared = settings
