/* A page of tabs as a table: which there are for which record, and what becomes of one that is left. */
import type { Component } from 'vue'

export interface Tab {
  title: string
  /** Fetched when the tab is first seen. */
  load: () => Promise<Component | { default: Component }>
  props?: Record<string, unknown>
  /** Listeners of the component, by the name of the event. */
  on?: Record<string, (...told: never[]) => unknown>
  /** Built anew at each visit; otherwise it stays as it was left. */
  anew?: true
}
/** Tabs that there are for this record only: `of(isSlope, tab)`. */
export const only = (there: unknown, ...tabs: Tab[]): Tab[] => (there ? tabs : [])
