import { componentPlugin } from '..'
import OutNumber from '../regions/OutNumber.vue'
import OutNumberTwo from '../regions/OutNumberTwo.vue'

export default componentPlugin({ 'out-number': OutNumber, 'out-number-two': OutNumberTwo })
