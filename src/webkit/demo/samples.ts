/* Scripts of the sample pages: a tree of links, and a page with a side menu. */
import { reactive } from 'vue'

const SLIDE_MS = 200

function slide(list: HTMLElement, open: boolean) {
  list.hidden = false
  const steps = [{ height: '0' }, { height: `${list.scrollHeight}px` }]
  list.style.overflow = 'hidden'
  list.animate(open ? steps : steps.reverse(), SLIDE_MS).onfinish = () => {
    list.style.overflow = ''
    list.hidden = !open
  }
}
/** Opens or closes the list below a node of the tree. The CSS class `down` rotates the arrow of the node. */
function toggle(icon: Element) {
  const list = icon.closest('li')?.querySelector<HTMLElement>('.nav')
  if (list) slide(list, icon.classList.toggle('down'))
}

/**
 * Handles a tap on the arrow of a tree node; for `onclick` attributes. Stops the event, so that the elements around the
 * arrow don't handle the tap as well.
 */
export function iClickFn(icon: Element) {
  window.event?.stopPropagation()
  toggle(icon)
}

/** Prepares a page with two columns, one of them with a tree of links. */
export function setUpReferencePage() {
  const resize = () => {
    for (const column of document.querySelectorAll<HTMLElement>('.col-md-3, .col-md-9'))
      column.style.height = `${innerHeight}px`
  }
  resize()
  addEventListener('resize', resize)
  for (const list of document.querySelectorAll<HTMLElement>('.api_nav .nav .nav .nav')) list.hidden = true
  for (const icon of document.querySelectorAll('.api_nav i')) icon.addEventListener('click', () => toggle(icon))
}

const MENU = 260

/**
 * Returns the state of a page with a side menu. The content of the page (`app`) moves to the right to show the menu.
 */
export function createSideMenuState() {
  const shell = reactive({
    isBaseCtrl: true,
    isWindow: false,
    isMenuTextShow: true,
    isMenuShow: true,
    menuWidth: `${MENU}px`,
    gender: 0,
    genderOptions: ['男', '女'],
    menuSelect(panel: string) {
      if (panel !== 'isBaseCtrl' && panel !== 'isWindow') return
      shell.isBaseCtrl = panel === 'isBaseCtrl'
      shell.isWindow = panel === 'isWindow'
    },
    menuToggle() {
      const [app, header] = ['app', 'header'].map((id) => document.getElementById(id)!)
      const open = app!.style.left !== shell.menuWidth
      if (open) scrollTo({ top: 0 })
      Object.assign(app!.style, { position: 'relative', transition: 'left 0.3s', left: open ? shell.menuWidth : '0px' })
      header!.style.position = open ? 'absolute' : 'fixed'
      document.documentElement.style.overflow = open ? 'hidden' : ''
    },
  })
  return shell
}
