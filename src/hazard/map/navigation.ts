/** Hands a place to a map program of the phone. */
export { openBDMap as openNavigation } from '@/map/hazard/navigation'
