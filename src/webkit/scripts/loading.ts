import { script } from '..'
import ShowLoading from '../display/ShowLoading.vue'
import PointLoading from '../display/PointLoading.vue'

export default script({ 'show-loading': ShowLoading, 'point-loading': PointLoading })
