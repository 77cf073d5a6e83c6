import { script } from '..'
import ProjectNameTable from '../forms/ProjectNameTable.vue'

export default script({ 'project-name-table': ProjectNameTable })
