import { componentPlugin } from '..'
import RemoveTable from '../forms/RemoveTable.vue'

export default componentPlugin({ 'remove-table': RemoveTable })
