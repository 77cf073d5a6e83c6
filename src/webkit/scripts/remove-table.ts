/*
 * Plugin that registers the form component `RemoveTable` as `remove-table`.
 */
import { createComponentPlugin } from '..'
import RemoveTable from '../forms/RemoveTable.vue'

export default createComponentPlugin({ 'remove-table': RemoveTable })
