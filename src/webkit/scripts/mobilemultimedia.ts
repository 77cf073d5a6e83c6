/*
 * Registers `MobileMedia` under the tag `mobile-media`, not the module's name.
 */
import { createComponentPlugin } from '..'
import MobileMedia from '../media/MobileMedia.vue'

export default createComponentPlugin({ 'mobile-media': MobileMedia })
