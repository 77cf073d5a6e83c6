import { componentPlugin } from '..'
import ProjectNameTable from '../forms/ProjectNameTable.vue'

export default componentPlugin({ 'project-name-table': ProjectNameTable })
