/*
 * Checks the tile arithmetic and the URL templates with fixed numbers. Two grids with opposite row
 * origins are given the same position, and templates are filled with both number styles. Nothing
 * is requested from a network.
 */
import { describe, expect, it } from 'vitest'
import {
  PUBLIC_GRID,
  fillTileTemplate,
  publicTileUrl,
  resolutionsOf,
  storedTilePathTemplate,
  tileAt,
  tileServerUrl,
} from './address'

const SERVER = { origin: 'south-west', tilesize: 512, zerolevelsize: 36, levels: 19 } as const
const beijing: [number, number] = [116.4, 39.9]

describe('tile addresses', () => {
  it('tile rows are counted from the south for the tile server, but from the north for the public service', () => {
    // The span is 36 degrees: (116.4 + 180) / 36 = 8.2 gives column 8, and (39.9 + 90) / 36 = 3.6
    // gives row 3.
    expect(tileAt(SERVER, 0, beijing)).toEqual({ z: 0, x: 8, y: 3 })
    // At level 3 the span is 360 / 8 = 45 degrees: 296.4 / 45 = 6.6 gives column 6, and (90 -
    // 39.9) / 45 = 1.1 gives row 1.
    expect(tileAt(PUBLIC_GRID, 3, beijing)).toEqual({ z: 3, x: 6, y: 1 })
  })

  // Each entry holds the test name, the result and the expected text. The results are computed
  // while the table is built, before any of these tests runs.
  it.each([
    [
      'a tile URL of the tile server has an encoded package name and padded numbers',
      fillTileTemplate(
        tileServerUrl('http://t/Vorandel.Server/Service/DOM/dom.ashx', '全国天地图地图'),
        { z: 0, x: 8, y: 3 },
        'padded',
      ),
      `http://t/Vorandel.Server/Service/DOM/dom.ashx?T=${encodeURIComponent('全国天地图地图')}&L=0&X=0008&Y=0003`,
    ],
    [
      'if a URL already has a query, the tile numbers are added with "&"',
      fillTileTemplate(tileServerUrl('http://t/a?b=1', 'k'), { z: 11, x: 999, y: 1234 }, 'padded'),
      'http://t/a?b=1&T=k&L=11&X=0999&Y=1234',
    ],
    [
      'a tile URL of the public service has numbers without padding, and the key',
      fillTileTemplate(publicTileUrl('http://p/DataServer', 'vec_c', 'key'), { z: 3, x: 6, y: 1 }, 'plain'),
      'http://p/DataServer?T=vec_c&L=3&X=6&Y=1&tk=key',
    ],
    [
      'if a tile URL of the public service has no layer type, it has no key',
      fillTileTemplate(publicTileUrl('http://p/DataServer', '', 'key'), { z: 3, x: 6, y: 1 }, 'plain'),
      'http://p/DataServer?L=3&X=6&Y=1',
    ],
    [
      'the path of a stored tile contains the row in the folder and in the file name',
      fillTileTemplate(storedTilePathTemplate('_doc/offLineMap/a/vec', 'png'), { z: 3, x: 6, y: 1 }, 'padded'),
      '_doc/offLineMap/a/vec/3/0001/0001_0006.png',
    ],
  ])('%s', (_, made, wanted) => expect(made).toBe(wanted))

  it('at each higher zoom level a pixel covers half as many degrees', () => {
    expect(resolutionsOf(SERVER).slice(0, 2)).toEqual([36 / 512, 18 / 512])
    expect(resolutionsOf(PUBLIC_GRID)).toHaveLength(19)
  })
})
