import { script } from '..'
import RemoveTable from '../forms/RemoveTable.vue'

export default script({ 'remove-table': RemoveTable })
