import { script } from '..'
import DateTimePicker from '../fields/DateTimePicker.vue'

export default script({ datetimepicker: DateTimePicker })
