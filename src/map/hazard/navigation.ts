/* Starts the navigation to a place in a map app of the phone. */
import { toGcj02 } from '@/platform/datum'
import type { Device, Messages } from '@/platform/types'

export interface Place {
  longitude: number
  latitude: number
  name: string
}

/** Returns for each map app the link that opens a place in it, with coordinates in the datum that the app expects. */
export function createMapAppLinks({ longitude, latitude, name }: Place): [program: string, link: string][] {
  const title = encodeURIComponent(name)
  const [x, y] = toGcj02(longitude, latitude).map((degrees) => degrees.toFixed(6)) as [string, string]
  return [
    ['Apple地图', `https://maps.apple.com/?q=${title}&ll=${latitude},${longitude}&spn=0.008766,0.019441`],
    [
      '百度地图',
      `baidumap://map/marker?location=${latitude},${longitude}&title=${title}&content=${title}&coord_type=wgs84&output=html&src=qelvora`,
    ],
    ['高德地图', `iosamap://viewMap?sourceApplication=qelvora&poiname=${title}&lat=${y}&lon=${x}&dev=0`],
  ]
}

/** Time that a map app may take to open. If this page is still visible afterwards, the map app is not installed. */
const APP_START_TIMEOUT_MS = 2000

/** Shows the place in any map app that the user chooses, despite its name. */
export async function openBDMap(
  place: Place,
  { device, messages }: { device: Pick<Device, 'navigate'>; messages: Messages },
  agent = navigator.userAgent,
): Promise<void> {
  // On Android the system asks the user which map app to open.
  if (!/iPhone|iPad|Macintosh/.test(agent)) return device.navigate(place)
  const links = createMapAppLinks(place)
  const chosen = await messages.sheet(
    links.map(([program]) => program),
    '选择地图应用',
  )
  if (chosen === undefined) return
  const link = links[chosen]![1]
  open(link, '_blank')
  if (link.startsWith('https')) return
  await new Promise((done) => setTimeout(done, APP_START_TIMEOUT_MS))
  if (document.visibilityState === 'visible')
    void messages.dialog({ title: '提示', text: '本机未安装指定的地图应用', ok: '确定', cancel: false })
}
