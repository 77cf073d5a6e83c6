/* The views of a hazard kind, fetched when they are first shown. */
import type { Component } from 'vue'
import type { HazardKind } from '../kinds'

const files = import.meta.glob<Component>('../views/*.vue', { import: 'default' })

/** Its survey record, read-only: takes `sjly`, `sjlyid` and `UNIFIEDCODE`, tells `located`. */
export const recordViewOf = ({ component }: HazardKind) => files[`../views/${component}XQ.vue`]!
/** Its risk survey, by `sjlyid`; slopes have none. */
export const riskViewOf = ({ component }: HazardKind): (() => Promise<Component>) | undefined =>
  files[`../views/${component}Risk.vue`]
