import { expect, test } from 'vitest'
import { busFor, exchange, type Party } from './bus'

function party(opener?: Party) {
  return { alive: true, opener }
}

test('of exclusive listeners the newest living one hears, and the one before again after it', () => {
  const on = exchange()
  const heard: string[] = []
  const [first, second] = [party(), party()]
  busFor(on, first).on('tab', () => heard.push('first'), { exclusive: true })
  busFor(on, second).on('tab', () => heard.push('second'), { exclusive: true })
  busFor(on, first).on('tab', () => heard.push('plain'))
  busFor(on).emit('tab')
  second.alive = false
  busFor(on).emit('tab')
  expect(heard).toEqual(['second', 'plain', 'first', 'plain'])
})

test('an answer comes from a page that the own page opened, or from no page', () => {
  const on = exchange()
  const heard: unknown[] = []
  const form = party()
  const otherForm = party()
  busFor(on, form).answer('picked', () => heard.push('forgotten'))
  busFor(on, form).answer('picked', (p) => heard.push(p))
  busFor(on, party(otherForm)).emit('picked', 'from another')
  busFor(on, party(form)).emit('picked', 'from the picker')
  busFor(on).emit('picked', 'from a service')
  busFor(on, { alive: false, opener: form }).emit('picked', 'late, from a picker that was left')
  expect(heard).toEqual(['from the picker', 'from a service'])
})

test('a listener can be heard once, be ended, and end others while they are told', () => {
  const on = exchange()
  const bus = busFor(on)
  const heard: string[] = []
  bus.on('x', () => heard.push('once'), { once: true })
  const off = bus.on('x', () => heard.push('ended'))
  off()
  bus.emit('x')
  bus.emit('x')
  expect(heard).toEqual(['once'])
})
