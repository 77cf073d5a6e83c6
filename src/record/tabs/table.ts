/* The vocabulary for pages with tabs. */
import type { Component } from 'vue'

export interface Tab {
  title: string
  /** Identifies the tab where its title may change. Default: the title. */
  name?: string
  /** Loads the component when the tab is first opened. */
  load: () => Promise<Component | { default: Component }>
  props?: Record<string, unknown>
  /** Event listeners for the component, by the name of the event. */
  on?: Record<string, (...told: never[]) => unknown>
  /** Creates the component again at each visit. Otherwise it stays as it was left. */
  anew?: true
  /** Creates the component together with the page, and keeps it as long as the page. */
  early?: true
  /** Hides the title. The component and its content stay. */
  hidden?: boolean
}
export const nameOf = ({ name, title }: Tab): string => name ?? title
/** For tabs that depend on the record: returns them if the condition is true. */
export const tabsIf = (there: unknown, ...tabs: Tab[]): Tab[] => (there ? tabs : [])
