import { describe, expect, it } from 'vitest'
import { PUBLIC_GRID, fillTemplate, publicTileUrl, resolutions, storedTilePath, tileAt, tileServerUrl } from './address'

const SERVER = { kind: 'south-west', tilesize: 512, zerolevelsize: 36, levels: 19 } as const
const beijing: [number, number] = [116.4, 39.9]

describe('tile addresses', () => {
  it('the tile server counts rows from the south, the public service from the north', () => {
    expect(tileAt(SERVER, 0, beijing)).toEqual({ z: 0, x: 8, y: 3 })
    expect(tileAt(PUBLIC_GRID, 3, beijing)).toEqual({ z: 3, x: 6, y: 1 })
  })

  it.each([
    [
      'package name encoded, numbers padded',
      fillTemplate(
        tileServerUrl('http://t/Vorandel.Server/Service/DOM/dom.ashx', '全国天地图地图'),
        { z: 0, x: 8, y: 3 },
        'padded',
      ),
      `http://t/Vorandel.Server/Service/DOM/dom.ashx?T=${encodeURIComponent('全国天地图地图')}&L=0&X=0008&Y=0003`,
    ],
    [
      'an address that has a query is extended with "&"',
      fillTemplate(tileServerUrl('http://t/a?b=1', 'k'), { z: 11, x: 999, y: 1234 }, 'padded'),
      'http://t/a?b=1&T=k&L=11&X=0999&Y=1234',
    ],
    [
      'public service: plain numbers and one key',
      fillTemplate(publicTileUrl('http://p/DataServer', 'vec_c', 'key'), { z: 3, x: 6, y: 1 }, 'plain'),
      'http://p/DataServer?T=vec_c&L=3&X=6&Y=1&tk=key',
    ],
    [
      'public service without a kind: no key either',
      fillTemplate(publicTileUrl('http://p/DataServer', '', 'key'), { z: 3, x: 6, y: 1 }, 'plain'),
      'http://p/DataServer?L=3&X=6&Y=1',
    ],
    [
      'the path of a stored tile names its row twice',
      fillTemplate(storedTilePath('_doc/offLineMap/a/vec', 'png'), { z: 3, x: 6, y: 1 }, 'padded'),
      '_doc/offLineMap/a/vec/3/0001/0001_0006.png',
    ],
  ])('%s', (_, made, wanted) => expect(made).toBe(wanted))

  it('each level has half the degrees per pixel of the level before', () => {
    expect(resolutions(SERVER).slice(0, 2)).toEqual([36 / 512, 18 / 512])
    expect(resolutions(PUBLIC_GRID)).toHaveLength(19)
  })
})
