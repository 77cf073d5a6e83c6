/*
 * Plugin that adds both `show-loading` and `point-loading` to the installing app.
 */
import { createComponentPlugin } from '..'
import ShowLoading from '../display/ShowLoading.vue'
import PointLoading from '../display/PointLoading.vue'

export default createComponentPlugin({ 'show-loading': ShowLoading, 'point-loading': PointLoading })
