import { script } from '..'
import AreaMultiselect from '../regions/AreaMultiselect.vue'
import AreaTile from '../regions/AreaTile.vue'

export default script({ 'area-tile': AreaTile, 'area-multiselect': AreaMultiselect })
