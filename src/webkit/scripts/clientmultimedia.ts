/*
 * Lets a page use the tag `client-multimedia` after `app.use(...)`.
 */
import { createComponentPlugin } from '..'
import ClientMultimedia from '../media/ClientMultimedia.vue'

export default createComponentPlugin({ 'client-multimedia': ClientMultimedia })
