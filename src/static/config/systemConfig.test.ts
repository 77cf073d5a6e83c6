import { expect, test } from 'vitest'
import { readSettings } from './systemConfig'

test('an address in the settings becomes absolute, and its final slash is added or removed as needed', () => {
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
