/* Finds the postal address of a position. */
import { apiRefusal, apiResult } from '../reply'
import { findNearestCounty } from '../seed/places'
import type { Family } from '../types'
import { findDivision } from './regions'

const places: Family = (server) => {
  // This call needs no credentials. In a deployment, a public address service handles the call, and the app sends no
  // credentials to this service.
  server.on('GET', '/api/address', (c) => {
    const longitude = Number(c.query('longitude') || NaN)
    const latitude = Number(c.query('latitude') || NaN)
    if (!(Math.abs(longitude) <= 180 && Math.abs(latitude) <= 90)) return apiRefusal('坐标不正确')
    const county = findDivision(findNearestCounty(longitude, latitude).code)!
    const city = findDivision(county.parent)!
    const name = (code: string) => findDivision(code)?.name ?? ''
    return apiResult([
      ['country', '中国'],
      ['province', name(city.parent)],
      ['city', city.name],
      ['district', county.name],
      ['street', '人民路'],
      ['streetNum', `${(Math.round(longitude * 1e4) % 90) + 10}号`],
      ['cityCode', city.code],
    ])
  })
}

export default places
