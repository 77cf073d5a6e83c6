import { script } from '..'
import SelectRun from '../choice/SelectRun.vue'

export default script({ 'select-run': SelectRun })
