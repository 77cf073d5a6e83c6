import { script } from '..'
import OutNumber from '../regions/OutNumber.vue'
import OutNumberTwo from '../regions/OutNumberTwo.vue'

export default script({ 'out-number': OutNumber, 'out-number-two': OutNumberTwo })
