/* Shows the weather warnings of the hazard map: their areas on the map, and a summary above their list. */
import { ref } from 'vue'
import type { Row } from '@/platform/types'
import { WEATHER_WARNINGS_LAYER, mapLayers, type FilterValues } from './layers'
import type { HazardMapContext } from './mapContext'
import { createWeatherWarningLoader, type Forecast, type ForecastRows, type ForecastTab } from './weather'

export type WeatherWarnings = ReturnType<typeof useWeatherWarnings>

/** A page of the list of weather warnings, with its forecast. */
export interface ForecastPage extends ForecastRows {
  forecast: Forecast
  /** Day that the app has entered into the date filter; '' if the user has chosen a day or there is no forecast. */
  autoFilledDay: string
}

/** `filterValues`: loading a page also enters the day of the forecast into the date filter. */
export function useWeatherWarnings(
  { map, reportLoadFailure, requests }: HazardMapContext,
  filterValues: FilterValues,
  user: Row,
) {
  const { loadForecast, loadRows } = createWeatherWarningLoader(requests, user)
  const currentTab = ref<ForecastTab>('a')
  /** Summary of the weather warnings. */
  const xzqhWord = ref('')
  /** The `autoFilledDay` of the shown list. */
  const autoFilledDay = ref('')
  /** The `autoFilledDay` of the list that is loading, or was loaded last. */
  let latestAutoFilledDay = ''

  /**
   * Loads a page of the list, and enters the day of its forecast into the date filter. `undefined`: there is no
   * forecast, or the rows could not be loaded.
   */
  async function loadPage(pageNumber: number): Promise<ForecastPage | undefined> {
    const tab = currentTab.value
    const shownDay = filterValues.timeStartSelected ?? ''
    // While the filter shows the day that the app has entered, a reload of the list asks for the latest forecast again.
    const requestedDay = pageNumber === 1 && shownDay === latestAutoFilledDay ? '' : shownDay
    const forecast = await loadForecast(requestedDay)
    if (!forecast) return undefined
    const hasChosenOtherDay = shownDay !== filterValues.timeStartSelected
    if (forecast.day !== undefined && !hasChosenOtherDay) {
      filterValues.timeStartSelected = forecast.day
      if (pageNumber === 1) latestAutoFilledDay = requestedDay ? '' : forecast.day
    }
    const rows = await loadRows(tab, forecast, filterValues.level, pageNumber)
    return rows && { ...rows, forecast, autoFilledDay: latestAutoFilledDay }
  }

  /** `from`: index of the first new row in the list. */
  function showForecast({ forecast: { areas }, summary, autoFilledDay: day }: ForecastPage, from: number) {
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
