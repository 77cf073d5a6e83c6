/*
 * More region pickers for web pages. Don't load this script on the same page as `area.ts`, which registers another
 * component with the name `area-select`.
 */
import { createComponentPlugin } from '..'
import AreaMultipleSelect from '../regions/AreaMultipleSelect.vue'
import AreaSelect from '../regions/AreaSelect.vue'
import AreaSelectTwo from '../regions/AreaSelectTwo.vue'

export default createComponentPlugin({
  'area-select': AreaSelect,
  'area-multiple-select': AreaMultipleSelect,
  'area-select-two': AreaSelectTwo,
})
