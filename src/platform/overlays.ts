export { overlay } from './stack/stack'
export { closeOnBack } from './stack/usePage'
