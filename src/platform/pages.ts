/* The page stack. Pages live beside each other; the covered ones stay as they were left. */
export { arrivals, openPages, overlay, pages, routeOf, startPages, type PageStyle, type PageTable } from './stack/stack'
export { closeOnBack, usePage } from './stack/usePage'
export { windowInfo } from './viewport'
