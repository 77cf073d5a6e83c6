/*
 * Registers `area-tile` and `area-multiselect` in the app that installs this plugin.
 */
import { createComponentPlugin } from '..'
import AreaMultiselect from '../regions/AreaMultiselect.vue'
import AreaTile from '../regions/AreaTile.vue'

export default createComponentPlugin({ 'area-tile': AreaTile, 'area-multiselect': AreaMultiselect })
