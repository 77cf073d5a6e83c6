/** Opens a position in a map app of the phone, for navigation. */
export { openBDMap as openNavigation } from '@/map/hazard/navigation'
