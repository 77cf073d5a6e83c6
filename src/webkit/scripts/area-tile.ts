import { componentPlugin } from '..'
import AreaMultiselect from '../regions/AreaMultiselect.vue'
import AreaTile from '../regions/AreaTile.vue'

export default componentPlugin({ 'area-tile': AreaTile, 'area-multiselect': AreaMultiselect })
