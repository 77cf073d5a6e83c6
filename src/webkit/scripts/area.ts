/*
 * Region pickers for web pages. Don't load this script on the same page as `area0.ts`, which registers another
 * component with the name `area-select`.
 */
import { createComponentPlugin } from '..'
import AreaRange from '../regions/AreaRange.vue'
import AreaWheels from '../regions/AreaWheels.vue'

export default createComponentPlugin({ 'area-select': AreaWheels, 'area-range': AreaRange })
