/*
 * Plugin that registers `out-number` and `out-number-two` when a page installs it.
 */
import { createComponentPlugin } from '..'
import OutNumber from '../regions/OutNumber.vue'
import OutNumberTwo from '../regions/OutNumberTwo.vue'

export default createComponentPlugin({ 'out-number': OutNumber, 'out-number-two': OutNumberTwo })
