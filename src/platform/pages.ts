/* The page stack. All open pages stay mounted; the covered ones are hidden and keep their state. */
export {
  getOpenPages,
  registerOverlay,
  pages,
  addressAsRoute,
  startPages,
  type PageOptions,
  type PageTable,
} from './stack/stack'
export { reportContentChange } from './stack/tapBlock'
export { closeOnBack, usePage } from './stack/usePage'
export { windowInfo } from './viewport'
