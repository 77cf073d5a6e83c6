import { componentPlugin } from '..'
import MltSelect from '../choice/MltSelect.vue'

export default componentPlugin({ 'mlt-select': MltSelect })
