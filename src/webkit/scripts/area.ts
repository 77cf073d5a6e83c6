/* Never on one page with area0, which has another `area-select`. */
import { script } from '..'
import AreaRange from '../regions/AreaRange.vue'
import AreaWheels from '../regions/AreaWheels.vue'

export default script({ 'area-select': AreaWheels, 'area-range': AreaRange })
