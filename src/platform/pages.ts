import type { Page, Pages } from './types'

export declare const pages: Pages
/** The page that the calling component stands in. */
export declare function usePage(): Page
