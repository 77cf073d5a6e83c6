import { script } from '..'
import ClientMultimedia from '../media/ClientMultimedia.vue'

export default script({ 'client-multimedia': ClientMultimedia })
