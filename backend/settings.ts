/*
 * Settings of the stand-in: the examples in deploy/. Their addresses are relative, so the client uses its own origin.
 * No nginx replaces placeholders by secrets here, so the client gets the secrets themselves.
 */
import { readFileSync } from 'node:fs'

const example = (name: string) => readFileSync(new URL(`../deploy/${name}`, import.meta.url), 'utf8')
const secrets = example('secrets.example.conf').matchAll(/default "([^"]+)".*# (\w+)/g)

export const settings: Record<string, string> = {
  ...JSON.parse(example('settings.example.json')),
  ...Object.fromEntries([...secrets].map(([, value, name]) => [name, value])),
}

/** Settings that client and server must have in common. */
export const shared = settings
