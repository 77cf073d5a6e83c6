import { expect, test } from 'vitest'
import { busFor, createEventHub, type BusClient } from './bus'

function party(opener?: BusClient) {
  return { alive: true, opener }
}

test('of several exclusive listeners for an event, only the newest listener whose page is still open gets the event', () => {
  const hub = createEventHub()
  const received: string[] = []
  const [first, second] = [party(), party()]
  busFor(hub, first).on('tab', () => received.push('first'), { exclusive: true })
  busFor(hub, second).on('tab', () => received.push('second'), { exclusive: true })
  busFor(hub, first).on('tab', () => received.push('plain'))
  busFor(hub).emit('tab')
  second.alive = false
  busFor(hub).emit('tab')
  expect(received).toEqual(['second', 'plain', 'first', 'plain'])
})

test('a page gets replies only from services and from the pages that it has opened', () => {
  const hub = createEventHub()
  const received: unknown[] = []
  const form = party()
  const otherForm = party()
  busFor(hub, form).onReply('picked', () => received.push('forgotten'))
  busFor(hub, form).onReply('picked', (p) => received.push(p))
  busFor(hub, party(otherForm)).emit('picked', 'from another')
  busFor(hub, party(form)).emit('picked', 'from the picker')
  busFor(hub).emit('picked', 'from a service')
  busFor(hub, { alive: false, opener: form }).emit('picked', 'late, from a picker that was left')
  expect(received).toEqual(['from the picker', 'from a service'])
})

test('a listener with the option `once` gets only the first event, and a removed listener gets none', () => {
  const hub = createEventHub()
  const bus = busFor(hub)
  const received: string[] = []
  bus.on('x', () => received.push('once'), { once: true })
  const off = bus.on('x', () => received.push('ended'))
  off()
  bus.emit('x')
  bus.emit('x')
  expect(received).toEqual(['once'])
})
