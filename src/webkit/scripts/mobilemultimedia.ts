import { componentPlugin } from '..'
import MobileMedia from '../media/MobileMedia.vue'

export default componentPlugin({ 'mobile-media': MobileMedia })
