/* Types and functions for pages with tabs. */
import type { Component } from 'vue'

export interface Tab {
  title: string
  /** Identifies the tab if its title can change. Default: the title. */
  name?: string
  /**
   * Loads the code of the component. Called each time the component is created: normally when the user first opens the
   * tab, but see `recreatedOnOpen` and `createdWithPage`.
   */
  load: () => Promise<Component | { default: Component }>
  props?: Record<string, unknown>
  /** Event listeners for the component, by the name of the event. */
  on?: Record<string, (...payload: never[]) => unknown>
  /** Creates the component again each time the tab is opened. By default, the component keeps its state. */
  recreatedOnOpen?: true
  /** Creates the component when the page opens, and keeps it until the page closes. */
  createdWithPage?: true
  /** Hides the tab from the user. If the component already exists, it keeps its state. */
  hidden?: boolean
}
export const tabIdOf = ({ name, title }: Tab): string => name ?? title
/** Returns the tabs if the condition is true, otherwise none. For tabs that depend on the record. */
export const tabsIf = (condition: unknown, ...tabs: Tab[]): Tab[] => (condition ? tabs : [])
