import type { Database } from './types'

export declare const database: Database
