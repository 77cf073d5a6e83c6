/* The page stack. Pages live beside each other; the covered ones stay as they were left. */
export { closeOnBack } from './overlays'
export { pages, startPages, type PageStyle, type PageTable } from './stack/stack'
export { usePage } from './stack/usePage'
export { windowInfo } from './viewport'
