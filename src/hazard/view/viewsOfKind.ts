/* Finds the views of a hazard kind. A view is loaded when it is first shown. */
import type { Component } from 'vue'
import type { HazardKind } from '../kinds'

const files = import.meta.glob<Component>('../views/*.vue', { import: 'default' })

/**
 * Returns a function that loads the component for the read-only survey of a kind. The component takes `sjly`, `sjlyid`
 * and `UNIFIEDCODE`, and emits `located`.
 */
export const surveyViewLoaderOf = ({ component }: HazardKind) => files[`../views/${component}XQ.vue`]!
/**
 * Like `surveyViewLoaderOf`, for the risk survey of a kind. The component takes `sjlyid`. `undefined`: slopes have no
 * risk survey.
 */
export const riskViewLoaderOf = ({ component }: HazardKind): (() => Promise<Component>) | undefined =>
  files[`../views/${component}Risk.vue`]
