/* Names of places, and the static file that the maps load from the hazard server. */
import { apiRefusal, apiResult } from '../reply'
import { nearest } from '../seed/places'
import type { Family } from '../types'
import { areaOf } from './regions'

/** A right-pointing head; the map turns and colours it. */
const arrow = `<svg xmlns="http://www.w3.org/2000/svg" width="24" height="24"><path d="M3 3l18 9-18 9 4-9z" fill="#e33"/></svg>`

const places: Family = (server) => {
  server.on('GET', '/Content/map/arrow.png', () => ({ headers: { 'content-type': 'image/svg+xml' }, raw: arrow }))

  // Open to everybody: the phone hands no credentials to a service that names places.
  server.on('GET', '/api/address', (c) => {
    const longitude = Number(c.query('longitude') || NaN)
    const latitude = Number(c.query('latitude') || NaN)
    if (!(Math.abs(longitude) <= 180 && Math.abs(latitude) <= 90)) return apiRefusal('坐标不正确')
    const county = areaOf(nearest(longitude, latitude).code)!
    const city = areaOf(county.parent)!
    const name = (code: string) => areaOf(code)?.name ?? ''
    return apiResult([
      ['country', '中国'],
      ['province', name(city.parent)],
      ['city', city.name],
      ['district', county.name],
      ['street', '青城山镇青景路'],
      ['streetNum', `${(Math.round(longitude * 1e4) % 90) + 10}号`],
      ['cityCode', city.code],
    ])
  })
}

export default places
