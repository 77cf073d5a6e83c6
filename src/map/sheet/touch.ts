/* Touch gestures as directives: v-tap, v-longtap, v-swipe, v-swipeleft, v-swiperight, v-swipeup, v-swipedown. */
import type { Directive } from 'vue'
import { recognizeGestures, type Gesture } from './snap'

/** A handler, or an object with a handler and a name. The handler receives this same value as its first argument. */
export type GestureBinding = Handler | { fn: Handler; name: string }
type Handler = (value: GestureBinding, event: TouchEvent) => void

const LONG_TAP_MS = 1000

/** Whether the touch is on an option of an open list. Such a touch triggers no gesture. */
export const isTouchOnListOption = (event: Event) => Boolean((event.target as Element).closest?.('[role="option"]'))

function touchGesture(type: Gesture): Directive<HTMLElement, GestureBinding> {
  return {
    mounted(element, binding) {
      let start = { pageX: 0, pageY: 0 }
      let isHeld = false
      let hasMoved = false
      let timer: ReturnType<typeof setTimeout> | undefined
      const callHandler = (event: TouchEvent) => {
        const { value } = binding
        ;(typeof value === 'function' ? value : value.fn)(value, event)
      }
      const listen = (name: 'touchstart' | 'touchmove' | 'touchend', act: (event: TouchEvent, at: Touch) => void) =>
        element.addEventListener(name, (event) => !isTouchOnListOption(event) && act(event, event.changedTouches[0]!), {
          passive: true,
        })

      listen('touchstart', (event, { pageX, pageY }) => {
        start = { pageX, pageY }
        isHeld = hasMoved = false
        timer = setTimeout(() => {
          isHeld = true
          if (type === 'longtap') callHandler(event)
        }, LONG_TAP_MS)
      })
      listen('touchmove', () => {
        hasMoved = true
        clearTimeout(timer)
      })
      listen('touchend', (event, { pageX, pageY }) => {
        clearTimeout(timer)
        if (recognizeGestures(pageX - start.pageX, pageY - start.pageY, isHeld, hasMoved).includes(type))
          callHandler(event)
      })
    },
  }
}

export const vTap = touchGesture('tap')
export const vLongtap = touchGesture('longtap')
export const vSwipe = touchGesture('swipe')
export const vSwipeleft = touchGesture('swipeleft')
export const vSwiperight = touchGesture('swiperight')
export const vSwipeup = touchGesture('swipeup')
export const vSwipedown = touchGesture('swipedown')
