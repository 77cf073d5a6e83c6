/*
 * Registers two separate tags, `load-more-btn` and `load-more-slide`, with a single
 * `app.use(...)`.
 */
import { createComponentPlugin } from '..'
import LoadMoreBtn from '../display/LoadMoreBtn.vue'
import LoadMoreSlide from '../display/LoadMoreSlide.vue'

export default createComponentPlugin({ 'load-more-btn': LoadMoreBtn, 'load-more-slide': LoadMoreSlide })
