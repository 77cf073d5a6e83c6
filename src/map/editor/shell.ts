/* Builds the HTML elements around the editor's map and on top of it: toolbar, hints and boxes. */
import { iconSvg } from './icons'

export interface Shell {
  me: HTMLElement
  mapContainer: HTMLElement
  mapDiv: HTMLElement
  /** Missing if a page uses its own layout without a toolbar. */
  toolbar?: HTMLElement
  pulse: HTMLElement
  popup: HTMLElement
  popupContent: HTMLElement
  /** Hint that explains the next step of drawing. */
  mouseTip: HTMLElement
  successTip: HTMLButtonElement
  /** Button that restores cleared shapes. */
  restoreButton: HTMLElement
  editBox: HTMLElement
  smoothBox: HTMLElement
}

/** Toolbar entries: CSS class and label. */
export const TOOLBAR_ENTRIES = [
  ['map_point', '点'],
  ['map_line', '线'],
  ['map_polygon', '多边形'],
  ['map_rect', '矩形'],
  ['map_circle', '圆形'],
  ['map_arrowhead', '箭头'],
  ['map_pmx', '剖面线'],
  ['map_end', '结束绘画'],
  ['map_clear', '清除全部'],
] as const

const toolbar = () => `
  <div class="map_controller_btn" hidden><div class="btn_group"><ul class="btn_item_list">
    ${TOOLBAR_ENTRIES.map(([name, label]) => `<li><button type="button" class="${name}">${iconSvg(name)}<span>${label}</span></button></li>`).join('')}
  </ul></div></div>`

const treePanel = `
  <button type="button" class="sidebar-showon" title="展开" hidden>${iconSvg('open')}</button>
  <div class="ui-layout-west">
    <div class="tree-head">
      <span>图层树信息</span><button type="button" class="add-layer">添加图层</button>
      <button type="button" class="sidebar-shutup" title="收缩">${iconSvg('close')}</button>
    </div>
    <div id="itemTree"></div>
  </div>`

const layout = (withTree: boolean) => `
  <div class="ui-layout" id="map_layout">
    ${withTree ? treePanel : ''}
    <div class="map_container">
      <div class="mapDiv" id="newMap"></div>
      ${toolbar()}
      <div class="map_zoom ol-zoom">
        <button type="button" id="zoomIn" title="放大">+</button>
        <button type="button" class="map-zoom-out" title="缩小">−</button>
      </div>
    </div>
  </div>`

const overlays = (canEdit: boolean) => `
  <div id="popup" hidden><div id="popup-content"></div></div>
  <div class="mouse-tip" role="status" hidden></div>
  <button type="button" class="success-tip" id="success-tip" title="结束画图" hidden>${iconSvg('map_end')}<span>结束画图</span></button>
  <button type="button" class="take-back" hidden><span></span><b>恢复</b></button>
  <label class="yh_wrap" hidden><input type="checkbox" id="set_YH" checked />拐角圆滑</label>
  <div class="edit-box" hidden>
    <button type="button" class="map_delete" title="删除要素">${iconSvg('map_delete')}<span>删除</span></button>
    ${canEdit ? `<button type="button" class="map_amend" title="修改要素">${iconSvg('map_amend')}<span>修改</span></button>` : ''}
  </div>`

/**
 * Ignores clicks whose press began outside the element. Otherwise an element that appears under the user's finger
 * during a tap would receive the click.
 */
function ignoreForeignPresses(element: HTMLElement) {
  let pressed = false
  document.addEventListener('pointerdown', ({ target }) => (pressed = element.contains(target as Node)), true)
  element.addEventListener(
    'click',
    (event) => {
      // A click from the keyboard has no press before it (`detail` is 0) and is valid.
      if (!pressed && event.detail) event.stopImmediatePropagation()
    },
    true,
  )
}

export interface ShellOptions {
  mapHeight: number
  isHideTreeLayer: boolean
  isAbleEditFeature: boolean
  isShowEditTool: boolean
  customHtml?: string
}

/** Builds the layout in the container. `customHtml` must come from the app's own code, never from users or servers. */
export function buildEditorLayout(me: HTMLElement, options: ShellOptions): Shell {
  me.id ||= `mapVectorEditor${Date.now()}`
  me.classList.add('vector-editor')
  me.style.height = `${options.mapHeight}px`
  me.innerHTML = `<div id="css_animation" hidden></div>${options.customHtml || layout(!options.isHideTreeLayer)}`

  const find = <T extends HTMLElement>(selector: string) => me.querySelector<T>(selector)
  const mapContainer = find('.map_container') ?? me
  mapContainer.insertAdjacentHTML('beforeend', overlays(options.isAbleEditFeature))
  const mapDiv = find('.mapDiv')!
  mapDiv.style.height = `${options.mapHeight}px`
  const bar = find('.map_controller_btn') ?? undefined
  if (bar && options.isShowEditTool) bar.hidden = false
  const successTip = find<HTMLButtonElement>('.success-tip')!
  const editBox = find('.edit-box')!
  const restoreButton = find('.take-back')!
  for (const element of [successTip, editBox, restoreButton]) ignoreForeignPresses(element)

  return {
    me,
    mapContainer,
    mapDiv,
    toolbar: bar,
    pulse: find('#css_animation')!,
    popup: find('#popup')!,
    popupContent: find('#popup-content')!,
    mouseTip: find('.mouse-tip')!,
    successTip,
    restoreButton,
    editBox,
    smoothBox: find('.yh_wrap')!,
  }
}
