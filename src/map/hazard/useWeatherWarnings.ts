/* Shows the weather warnings of the hazard map: their areas on the map, and a summary above their list. */
import { ref } from 'vue'
import type { Row } from '@/platform/types'
import { WEATHER_WARNINGS_LAYER, mapLayers, type FilterValues } from './layers'
import type { HazardMapContext } from './mapContext'
import { createWeatherWarningLoader, type Forecast, type ForecastTab } from './weather'

export type WeatherWarnings = ReturnType<typeof useWeatherWarnings>

/** `filterValues`: loading a page also enters the day of the forecast into the date filter. */
export function useWeatherWarnings(
  { map, reportLoadFailure, requests }: HazardMapContext,
  filterValues: FilterValues,
  user: Row,
) {
  const loadForecast = createWeatherWarningLoader(requests, user)
  const currentTab = ref<ForecastTab>('a')
  /** Summary of the weather warnings. */
  const xzqhWord = ref('')
  /**
   * Day of the latest forecast, which the app has entered into the date filter; '' if the user has chosen a day or
   * there is no forecast.
   */
  const autoFilledDay = ref('')

  const loadPage = (pageNumber: number) => loadForecast(currentTab.value, filterValues, pageNumber)

  /** `from`: index of the first new row in the list. */
  function showForecast({ areas, summary, autoFilledDay: day }: Forecast, from: number) {
    const failed = () => reportLoadFailure(mapLayers[WEATHER_WARNINGS_LAYER].label)
    // Load the areas of the forecast only with the first page of the list: all pages belong to the same forecast.
    if (!from) map().mapCtlExt.loadGeoJsonFile(areas && [{ geoJsonUrl: areas.url, geoJsonStyle: areas.style, failed }])
    if (summary) xzqhWord.value = summary
    autoFilledDay.value = day
  }

  function clearForecast() {
    xzqhWord.value = ''
    map().mapCtlExt.removeGeoJsonLayers()
  }

  return { currentTab, xzqhWord, autoFilledDay, loadPage, showForecast, clearForecast }
}
