/*
 * Tests which listeners of a hub get an event, depending on the page that listens and the page
 * that sends. Each test creates its own hub, so no listener carries over to the next.
 */
import { expect, test } from 'vitest'
import { createBus, createEventHub, type BusClient } from './bus'

/**
 * A page is only an object here. The hub compares pages by identity, so each call stands for a
 * different page.
 */
function party(opener?: BusClient) {
  return { alive: true, opener }
}

test('of several exclusive listeners for an event, only the newest listener whose page is still open gets the event', () => {
  const hub = createEventHub()
  const received: string[] = []
  const [first, second] = [party(), party()]
  createBus(hub, first).on('tab', () => received.push('first'), { exclusive: true })
  createBus(hub, second).on('tab', () => received.push('second'), { exclusive: true })
  createBus(hub, first).on('tab', () => received.push('plain'))
  createBus(hub).emit('tab')
  // The listener of the closed page stays in the hub, but `emit` skips it, so "first" is now the
  // newest exclusive one.
  second.alive = false
  createBus(hub).emit('tab')
  expect(received).toEqual(['second', 'plain', 'first', 'plain'])
})

test('a page gets replies only from services and from the pages that it has opened', () => {
  const hub = createEventHub()
  const received: unknown[] = []
  const form = party()
  const otherForm = party()
  // The next `onReply` of the same page for the same event replaces this one, so "forgotten" is
  // not received.
  createBus(hub, form).onReply('picked', () => received.push('forgotten'))
  createBus(hub, form).onReply('picked', (p) => received.push(p))
  createBus(hub, party(otherForm)).emit('picked', 'from another')
  createBus(hub, party(form)).emit('picked', 'from the picker')
  createBus(hub).emit('picked', 'from a service')
  createBus(hub, { alive: false, opener: form }).emit('picked', 'late, from a picker that was left')
  expect(received).toEqual(['from the picker', 'from a service'])
})

test('a listener with the option `once` gets only the first event, and a removed listener gets none', () => {
  const hub = createEventHub()
  const bus = createBus(hub)
  const received: string[] = []
  bus.on('x', () => received.push('once'), { once: true })
  const off = bus.on('x', () => received.push('ended'))
  off()
  bus.emit('x')
  bus.emit('x')
  expect(received).toEqual(['once'])
})
