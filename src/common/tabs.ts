import type { Component, InjectionKey } from 'vue'

export interface Tab {
  route: string
  title: string
  /** Whether the main page shows a title bar above this tab. */
  bar: boolean
  /** Missing if this installation doesn't have the page of the tab. */
  load?: () => Promise<Component>
}

/** Tabs by number: home, training, examinations, appraisal, the user's own page, hazard hub. */
export type TabNumber = 0 | 1 | 2 | 3 | 4 | 5

/**
 * Injection key of the function that returns the page for a tab. The tab host can't import these pages, because they
 * belong to other page families.
 */
export const FIND_TAB_INJECTION_KEY: InjectionKey<(tab: TabNumber, examiner: boolean) => Tab> = Symbol('tabs')

export const isExaminerRole = (role: unknown): boolean => role === 'pky' || role === '考评员'
