import type { Component } from 'vue'
import type { Tab, TabNumber } from './common/tabs'
import { pageTable } from './pages'

const files = import.meta.glob<Component>(
  [
    './pages/{main/main,train/train,exam/exam,appraisal/appraisal,mainkpy/mainKpy}.vue',
    './pages/user/{user,userKpy}.vue',
    './pages/application/application.vue',
  ],
  { import: 'default' },
)

/** Routes by tab number: the page of trainees, then the page of examiners if they have a page of their own. */
const ROUTES = [
  ['pages/main/main', 'pages/mainkpy/mainKpy'],
  ['pages/train/train'],
  ['pages/exam/exam'],
  ['pages/appraisal/appraisal'],
  ['pages/user/user', 'pages/user/userKpy'],
  ['pages/application/application'],
]

export function findTabPage(tab: TabNumber, examiner: boolean): Tab {
  const [route, other = route] = ROUTES[tab]
  const shownRoute = examiner ? other : route
  const [, title = '', options] = pageTable.find(([path]) => path === shownRoute) ?? []
  return { route: shownRoute, title, bar: options?.bar !== 'none', load: files[`./${shownRoute}.vue`] }
}
