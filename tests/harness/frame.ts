import type { BridgeFrame } from '@/platform/types'

const told: unknown[] = []
const refreshList = (list: unknown[]) => told.push(['refresh', list.length])
Object.assign(window, { told, refreshList })
addEventListener('resize', () => told.push(['resize', innerWidth]))
const { bridge } = window.frameElement as BridgeFrame
bridge!.self.options.lonlat = ['104.060000', '30.670000']
