import type { Component, InjectionKey } from 'vue'

export interface Tab {
  route: string
  title: string
  /** Whether the tab has a title bar, as its page has one. */
  bar: boolean
  /** Missing if this installation does not offer the tab. */
  load?: () => Promise<Component>
}

/** Tabs by number: home, training, examinations, appraisal, own page, hazard hub. */
export type TabNumber = 0 | 1 | 2 | 3 | 4 | 5

/** Injects the pages that the tab host shows. It can't import them, because they belong to other page families. */
export const TABS: InjectionKey<(tab: TabNumber, examiner: boolean) => Tab> = Symbol('tabs')

export const isExaminer = (role: unknown): boolean => role === 'pky' || role === '考评员'
