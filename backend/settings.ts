/*
 * The stand-in runs on the examples that come with the app. Addresses are relative: the client takes them on its own
 * origin. No nginx stands between them, so the client holds the secrets themselves in place of their dummies.
 */
import { readFileSync } from 'node:fs'

const example = (name: string) => readFileSync(new URL(`../deploy/${name}`, import.meta.url), 'utf8')
const secrets = example('secrets.example.conf').matchAll(/default "([^"]+)".*# (\w+)/g)

export const settings: Record<string, string> = {
  ...JSON.parse(example('settings.example.json')),
  ...Object.fromEntries([...secrets].map(([, value, name]) => [name, value])),
}

/** What client and server must share. */
export const shared = settings
