import { componentPlugin } from '..'
import ShowLoading from '../display/ShowLoading.vue'
import PointLoading from '../display/PointLoading.vue'

export default componentPlugin({ 'show-loading': ShowLoading, 'point-loading': PointLoading })
