import type { Webviews } from './types'

export declare const webviews: Webviews
