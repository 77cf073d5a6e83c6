/*
 * Registers `mlt-select`, a different tag from the `multiple-select` of `webKitPlugin`.
 */
import { createComponentPlugin } from '..'
import MltSelect from '../choice/MltSelect.vue'

export default createComponentPlugin({ 'mlt-select': MltSelect })
