import type { Update } from './types'

export declare const update: Update
