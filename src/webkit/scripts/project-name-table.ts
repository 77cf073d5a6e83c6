/*
 * Makes `project-name-table` available in templates once the plugin is installed.
 */
import { createComponentPlugin } from '..'
import ProjectNameTable from '../forms/ProjectNameTable.vue'

export default createComponentPlugin({ 'project-name-table': ProjectNameTable })
