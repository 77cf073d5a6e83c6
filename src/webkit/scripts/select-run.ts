import { componentPlugin } from '..'
import SelectRun from '../choice/SelectRun.vue'

export default componentPlugin({ 'select-run': SelectRun })
