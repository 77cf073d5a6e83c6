import { script } from '..'
import MltSelect from '../choice/MltSelect.vue'

export default script({ 'mlt-select': MltSelect })
