import { expect, test } from 'vitest'
import { INITIAL_FILTERS } from './layers'
import { useWeatherWarnings } from './useWeatherWarnings'

test('if the user has not chosen a day, each reload of the list asks for the latest forecast', async () => {
  let today = '2024-07-16'
  let asked: string | null = null
  const requests = {
    async getData(url: string) {
      if (!url.includes('GetLatesResult2')) return { ok: true, result: {} }
      asked = new URL(url, 'http://server').searchParams.get('recordtime')
      return { ok: true, result: { jsonPath: 'a.json', dto: { ALARMTIME: `${asked || today} 08:00:00` } } }
    },
    getPostData: async () => ({ rows: [] }),
  }
  const state = { ...INITIAL_FILTERS }
  const { loadPage } = useWeatherWarnings({ requests } as never, state, {})
  const load = async (page = 1) => {
    await loadPage(page)
    return [asked, state.timeStartSelected]
  }
  expect(await load()).toEqual(['', today])
  today = '2024-07-17'
  // The next page of a list must have the same day as its first page.
  expect(await load(2)).toEqual(['2024-07-16', '2024-07-16'])
  expect(await load()).toEqual(['', today])
  for (const chosen of ['2024-07-15', '2024-07-17']) {
    state.timeStartSelected = chosen
    expect(await load()).toEqual([chosen, chosen])
    expect(await load()).toEqual([chosen, chosen])
  }
})
