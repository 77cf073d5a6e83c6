import type { Component, InjectionKey } from 'vue'

export interface Tab {
  route: string
  title: string
  /** Its page has a title bar, so the tab gets one too. */
  bar: boolean
  /** Absent: not offered in this installation. */
  load?: () => Promise<Component>
}

/** Tab numbers: home, training, examinations, appraisal, own page, work of the hazard side. */
export type TabNumber = 0 | 1 | 2 | 3 | 4 | 5

/** What the tab host shows, handed in from outside: its tabs are pages of other families. */
export const TABS: InjectionKey<(tab: TabNumber, examiner: boolean) => Tab> = Symbol('tabs')

export const isExaminer = (role: unknown): boolean => role === 'pky' || role === '考评员'
