import type { Secret } from './types'

export declare const secret: Secret
