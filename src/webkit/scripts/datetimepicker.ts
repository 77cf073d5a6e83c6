/*
 * Plugin for the tag `datetimepicker`, whose component is imported statically.
 */
import { createComponentPlugin } from '..'
import DateTimePicker from '../fields/DateTimePicker.vue'

export default createComponentPlugin({ datetimepicker: DateTimePicker })
