/*
 * Compares the page table with the page files and the hazard kinds, so that a route missing from
 * the table fails a test.
 */
import { expect, test } from 'vitest'
import { hazardKinds } from './hazard/kinds'
import { pageTable } from './pages'

const routes = pageTable.map(([route]) => route)

test('the page table contains every page once, and begins with the entry page', () => {
  // indexOf finds the first position, so only repeated routes remain.
  expect(routes.filter((route, at) => routes.indexOf(route) !== at)).toEqual([])
  expect(routes[0]).toBe('pages/login/login')
})

test('every page file has a route with the same spelling in the page table', () => {
  const files = Object.keys(import.meta.glob(['./pages/**/*.vue', '!./pages/**/parts/**']))
  // The slice turns "./pages/index.vue" into "pages/index".
  expect(files.map((file) => file.slice(2, -4)).filter((route) => !routes.includes(route))).toEqual([])
})

test('the page table contains the pages of every hazard kind', () => {
  const made = hazardKinds.flatMap(({ formRoute, viewRoute }): string[] => [formRoute, viewRoute])
  expect(made.filter((route) => !routes.includes(route as (typeof routes)[number]))).toEqual([])
})
