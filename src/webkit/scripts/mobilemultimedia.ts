import { script } from '..'
import MobileMedia from '../media/MobileMedia.vue'

export default script({ 'mobile-media': MobileMedia })
