/*
 * Registers `select-run`, which is not among the components of `webKitPlugin`.
 */
import { createComponentPlugin } from '..'
import SelectRun from '../choice/SelectRun.vue'

export default createComponentPlugin({ 'select-run': SelectRun })
