import { componentPlugin } from '..'
import DateTimePicker from '../fields/DateTimePicker.vue'

export default componentPlugin({ datetimepicker: DateTimePicker })
