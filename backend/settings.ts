/*
 * Settings of the stand-in, read from the example files in deploy/. Their URLs are relative, so the client calls the
 * server from which it was loaded. In a deployment nginx replaces placeholders with secrets. The stand-in runs without
 * nginx, so its settings contain the example secrets.
 */
import { readFileSync } from 'node:fs'

const example = (name: string) => readFileSync(new URL(`../deploy/${name}`, import.meta.url), 'utf8')
const secrets = example('secrets.example.conf').matchAll(/default "([^"]+)".*# (\w+)/g)

export const settings: Record<string, string> = {
  ...JSON.parse(example('settings.example.json')),
  ...Object.fromEntries([...secrets].map(([, value, name]) => [name, value])),
}
