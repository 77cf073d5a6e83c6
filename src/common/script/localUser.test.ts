import { expect, test } from 'vitest'
import { passwordHash, passwordMatches } from './localUser'

test('a password matches its own hash only, and two hashes of it differ', async () => {
  const kept = await passwordHash('demo@2024', 1000)
  expect(await passwordMatches('demo@2024', kept)).toBe(true)
  expect(await passwordMatches('demo@2025', kept)).toBe(false)
  expect(await passwordHash('demo@2024', 1000)).not.toBe(kept)
  for (const broken of ['', null, 'demo@2024', 'null']) expect(await passwordMatches('demo@2024', broken)).toBe(false)
})
