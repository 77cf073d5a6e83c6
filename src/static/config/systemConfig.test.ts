import { expect, test } from 'vitest'
import { readSettings } from './systemConfig'

test("addresses become absolute on the app's own origin, and end with or without a slash as their readers expect", () => {
  const file = {
    baseUrl: '/',
    mediaUrl: '/media/',
    mediaDown: 'https://files.example:81',
    messagingUrl: '/im',
    XYD: '12',
    other: 1,
  }
  expect(readSettings(file, 'https://app.example')).toEqual({
    baseUrl: 'https://app.example/',
    mediaUrl: 'https://app.example/media',
    mediaDown: 'https://files.example:81/',
    messagingUrl: 'wss://app.example/im',
    XYD: '12',
  })
})

test('an error page is not accepted as settings', () => {
  for (const file of ['<html>', null, undefined, {}, { error: 'x' }])
    expect(readSettings(file, 'https://a')).toBeUndefined()
})
