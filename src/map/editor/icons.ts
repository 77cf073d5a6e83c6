/* Line icons of the map's buttons and handles, drawn in a square of 24 units. */
const PATHS: Record<string, string> = {
  map_point:
    'M12 21s6.5-6.1 6.5-11a6.5 6.5 0 1 0-13 0c0 4.9 6.5 11 6.5 11zM12 12.2a2.2 2.2 0 1 0 0-4.4 2.2 2.2 0 0 0 0 4.4z',
  map_line: 'M5 19 19 5M5 19m-2 0a2 2 0 1 0 4 0 2 2 0 1 0-4 0M19 5m-2 0a2 2 0 1 0 4 0 2 2 0 1 0-4 0',
  map_polygon: 'M12 3.5 20.5 10 17.2 20H6.8L3.5 10z',
  map_rect: 'M4 6h16v12H4z',
  map_circle: 'M12 12m-8.5 0a8.5 8.5 0 1 0 17 0 8.5 8.5 0 1 0-17 0',
  map_arrowhead: 'M4 20 20 4M10 4h10v10',
  map_pmx: 'M3 17h18M6 11l2.5-7L11 11M6.9 8.7h3.2M14.5 11 17 4l2.5 7M15.4 8.7h3.2',
  map_end: 'M4.5 12.5 10 18 20 6.5',
  map_clear: 'M5 7h14M9.5 7V4.5h5V7M7 7l1 13h8l1-13M10.5 10.5v6M13.5 10.5v6',
  map_delete: 'M5 7h14M9.5 7V4.5h5V7M7 7l1 13h8l1-13M10.5 10.5v6M13.5 10.5v6',
  map_amend: 'M4 20l1-4.5L16 4.5l3.5 3.5L8.5 19zM13.5 7l3.5 3.5',
  cross: 'M6 6l12 12M18 6 6 18',
  open: 'M9 5l7 7-7 7',
  close: 'M15 5l-7 7 7 7',
  plus: 'M12 5v14M5 12h14',
  minus: 'M5 12h14',
  layers: 'M12 3.5 21 8.5l-9 5-9-5zM4.5 12.5 12 16.7l7.5-4.2M4.5 16.3l7.5 4.2 7.5-4.2',
  locate:
    'M12 12m-6 0a6 6 0 1 0 12 0 6 6 0 1 0-12 0M12 2v4M12 18v4M2 12h4M18 12h4M12 12m-1 0a1 1 0 1 0 2 0 1 1 0 1 0-2 0',
  rotate: 'M19.5 12a7.5 7.5 0 1 1-2.6-5.7M17.5 2.5v4.3h-4.3',
  move: 'M12 3v18M3 12h18M9.5 5.5 12 3l2.5 2.5M9.5 18.5 12 21l2.5-2.5M5.5 9.5 3 12l2.5 2.5M18.5 9.5 21 12l-2.5 2.5',
  scale: 'M5 19 19 5M12.5 5H19v6.5M11.5 19H5v-6.5',
}
/**
 * The attributes that both kinds of image share. The stroke colour is left out, because each
 * function below adds its own. The width is in icon units and scales with the drawing: 1.9 units
 * become about 1.74 pixels in a button (22/24) and 1.52 in a handle (scale .8).
 */
const stroke = 'fill="none" stroke-width="1.9" stroke-linecap="round" stroke-linejoin="round"'

/**
 * Returns markup for insertion into the page. `currentColor` takes the text colour of the
 * surrounding element, so style rules can recolour the icon, for example in an active button. The
 * handle below is a separate image that inherits no page styles, so it needs a fixed colour. The
 * name must be a key of `PATHS`, as the lookup has no fallback.
 */
export const iconSvg = (name: string) =>
  `<svg viewBox="0 0 24 24" width="22" height="22" aria-hidden="true"><path d="${PATHS[name]}" ${stroke} stroke="currentColor"/></svg>`

/** Returns the image of a round handle as a data URL: a red icon on white, large enough for a thumb. */
export const dragHandleImageUrl = (name: string) =>
  `data:image/svg+xml,${encodeURIComponent(
    `<svg xmlns="http://www.w3.org/2000/svg" width="36" height="36" viewBox="0 0 36 36"><circle cx="18" cy="18" r="14" fill="white" stroke="#d93a3a" stroke-width="2"/><g transform="translate(8.4 8.4) scale(.8)"><path d="${PATHS[name]}" ${stroke} stroke="#d93a3a"/></g></svg>`,
  )}`
