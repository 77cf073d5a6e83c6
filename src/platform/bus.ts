import type { Bus } from './types'

export declare const bus: Bus
