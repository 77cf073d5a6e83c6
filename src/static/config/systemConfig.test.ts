import { expect, test } from 'vitest'
import { parseSettings } from './systemConfig'

test('if an address in the settings has no host, it gets the host of the app', () => {
  const file = {
    baseUrl: '/',
    mediaUrl: '/media/',
    mediaDown: 'https://files.example:81',
    messagingUrl: '/im',
    XYD: '12',
    other: 1,
  }
  expect(parseSettings(file, 'https://app.example')).toEqual({
    baseUrl: 'https://app.example/',
    mediaUrl: 'https://app.example/media',
    mediaDown: 'https://files.example:81/',
    messagingUrl: 'wss://app.example/im',
    XYD: '12',
  })
})

test('if the settings file contains an error page or no `baseUrl`, it is not accepted', () => {
  for (const file of ['<html>', null, undefined, {}, { error: 'x' }])
    expect(parseSettings(file, 'https://a')).toBeUndefined()
})
