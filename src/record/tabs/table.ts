/* A page of tabs as a table: which there are for which record, and what becomes of one that is left. */
import type { Component } from 'vue'

export interface Tab {
  title: string
  /** Stays the same where the title changes. */
  name?: string
  /** Fetched when the tab is first seen. */
  load: () => Promise<Component | { default: Component }>
  props?: Record<string, unknown>
  /** Listeners of the component, by the name of the event. */
  on?: Record<string, (...told: never[]) => unknown>
  /** Built anew at each visit; otherwise it stays as it was left. */
  anew?: true
  /** Made with the page, not when it is first seen, and there as long as the page. */
  early?: true
  /** There is no way to it now; what it holds stays. */
  hidden?: boolean
}
export const nameOf = ({ name, title }: Tab): string => name ?? title
/** Tabs that there are for this record only: `of(isSlope, tab)`. */
export const only = (there: unknown, ...tabs: Tab[]): Tab[] => (there ? tabs : [])
