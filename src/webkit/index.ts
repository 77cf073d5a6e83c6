/* Components that every local web page can use in its HTML. Each component is loaded when it is first used. */
import { defineAsyncComponent, type Component, type Plugin } from 'vue'

const components: Record<string, () => Promise<{ default: Component }>> = {
  'barline-chart': () => import('./display/BarlineChart.vue'),
  circlePoint: () => import('./display/CirclePoint.vue'),
  listText: () => import('./fields/ListText.vue'),
  numbText: () => import('./fields/NumbText.vue'),
  regionText: () => import('./fields/RegionText.vue'),
  switchOnoff: () => import('./fields/SwitchOnoff.vue'),
  'single-select': () => import('./choice/SingleSelect.vue'),
  'multiple-select': () => import('./choice/MultipleSelect.vue'),
  'swiper-zor': () => import('./choice/SwiperZor.vue'),
  'tabs-zor': () => import('./choice/TabsZor.vue'),
  'up-loader': () => import('./media/UpLoader.vue'),
  zwibbler: () => import('./media/Zwibbler.vue'),
  'zor-date': () => import('@/map/ui/ZorDate.vue'),
  'zor-list': () => import('@/map/ui/ZorList.vue'),
  'foot-run': () => import('@/map/ui/FootRun.vue'),
  'header-zor': () => import('@/map/ui/HeaderZor.vue'),
}

/** Registers the components above. The name has nothing to do with the browser engine. */
export const webKitPlugin: Plugin = (app) => {
  for (const [name, load] of Object.entries(components))
    app.component(
      name,
      defineAsyncComponent(async () => (await load()).default),
    )
}

/**
 * Creates a plugin that registers further components. The modules in `src/webkit/scripts/` export such plugins, and
 * pages install them with `app.use(...)`.
 */
export const createComponentPlugin =
  (extra: Record<string, Component>): Plugin =>
  (app) => {
    for (const [name, component] of Object.entries(extra)) app.component(name, component)
  }
