export { default as pickerAddress, type RegionChoice } from './pickerAddress.vue'
export { default as RegionCascade } from './RegionCascade.vue'
export { default as RegionRow } from './RegionRow.vue'
