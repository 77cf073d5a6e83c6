import { componentPlugin } from '..'
import ClientMultimedia from '../media/ClientMultimedia.vue'

export default componentPlugin({ 'client-multimedia': ClientMultimedia })
