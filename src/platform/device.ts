import type { Device } from './types'

export declare const device: Device
