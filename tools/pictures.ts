/*
 * Draws every icon and picture of the app: `npx tsx tools/pictures.ts`, then commit public/. Don't rename or move the
 * files: pages and local web pages load them by path.
 */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { dirname, resolve } from 'node:path'
import { chromium } from '@playwright/test'
import UPNG from 'upng-js'
import { findBrowser } from './browser.js'

/**
 * Input and output paths start here, so the drawing works from any working directory.
 */
const root = resolve(import.meta.dirname, '..')

const BLUE = '#0078ff'
const DARK_BLUE = '#005fd0'
const GREEN = '#12965a'
const ORANGE = '#d97706'
const RED = '#d93a3a'
const GREY = '#8b95a5'
const TEAL = '#0b8590'
const VIOLET = '#6f57c8'
const BROWN = '#8a5a2b'

// ---- glyphs
const library = JSON.parse(readFileSync(resolve(root, 'node_modules/@iconify-json/lucide/icons.json'), 'utf8')) as {
  /**
   * An alias has no drawing of its own, only the name of its parent in `icons`.
   */
  icons: Record<string, { body: string }>
  aliases: Record<string, { parent: string }>
}
/**
 * `currentColor` lets `placeGlyph` set the colour from outside. Keep the exact text `fill="none"`:
 * `activeTab` replaces it to fill the outline for the light copy, while the strokes of that copy
 * are transparent.
 */
const line = (d: string) =>
  `<path fill="none" stroke="currentColor" stroke-linecap="round" stroke-linejoin="round" stroke-width="2" d="${d}"/>`
/**
 * There is no `fill="none"` here, so in the light copy of `activeTab` such a shape would stay
 * transparent.
 */
const solid = (d: string) => `<path fill="currentColor" d="${d}"/>`

/** Glyphs for the hazard kinds. The icon library has none for them. */
const ownGlyphs: Record<string, string> = {
  landslide: line('M3 5c4 0 6 3 8 7s5 7 10 7') + line('M11 4.5l5 5M16.5 5v5h-5') + line('M3 21h18'),
  rockfall:
    line('M3 3h7l-1.5 5L11 13l-2 8H3') +
    solid('M14 6l3-1.2 2 2.2-1 2.8-3 .2-1.6-2zM15.5 13.5l2.6-.4 1.4 2.3-1.6 2.1-2.6-.6-.8-1.9z') +
    line('M13 21h8'),
  debrisFlow:
    line('M2 10l5-6 4 5 4-5 7 8') +
    line(
      'M8 13c2 1.2 3 1.2 5 0s3-1.2 5 0M5 17.200c2 1.2 3 1.2 5 0s3-1.2 5 0 3 1.2 5 0M3 21.200c2 1 3 1 5 0s3-1 5 0 3 1 5 0',
    ),
  collapse: line('M2 8h5l1.5 11h7L17 8h5') + line('M12 3v10M8.5 10l3.5 3.5 3.5-3.5'),
  subsidence: line('M2 13c4 0 5 5 10 5s6-5 10-5') + line('M12 3v9M9 9.500l3 3 3-3M4.5 5v3M19.5 5v3'),
  fissure: line('M2 7h7l2.5 4.500L9 15l2.5 6M22 7h-7l2 4.500L14.5 15l2 6'),
  slope: line('M3 20L19 5M3 20h18') + line('M11 20a8.5 8.5 0 0 0-2.3-5.3'),
  start: `<text x="12" y="16.6" font-size="13" font-weight="700" text-anchor="middle" fill="currentColor" font-family="Noto Sans CJK SC">起</text>`,
  end: `<text x="12" y="16.6" font-size="13" font-weight="700" text-anchor="middle" fill="currentColor" font-family="Noto Sans CJK SC">终</text>`,
}
/**
 * Looks for the name in the own glyphs first, so they win over a library icon of the same name,
 * then in the icons, then one step through the aliases. An unknown name stops the script while the
 * drawings are being composed, before a file is written.
 */
const glyph = (name: string): string => {
  const body = ownGlyphs[name] ?? library.icons[name]?.body ?? library.icons[library.aliases[name]?.parent]?.body
  if (!body) throw new Error(`no glyph ${name}`)
  return body
}
/** Places a glyph with its centre at x, y. */
const placeGlyph = (name: string, colour: string, x: number, y: number, size: number) =>
  `<g color="${colour}" transform="translate(${x - size / 2} ${y - size / 2}) scale(${size / 24})">${glyph(name)}</g>`
/**
 * The `viewBox` sets the units of the drawing, and `width` and `height` give the image a natural
 * size. The conversion to PNG needs that size to find the proportions of the canvas.
 */
const svg = (width: number, height: number, body: string) =>
  `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 ${width} ${height}" width="${width}" height="${height}">${body}</svg>`

// ---- styles of icons
const plain = (name: string, colour: string) => svg(24, 24, placeGlyph(name, colour, 12, 12, 22))
/** The icon of the selected tab: the glyph over a light copy of itself. */
const activeTab = (name: string) =>
  svg(
    24,
    24,
    `<g opacity=".2" color="transparent">${glyph(name).replaceAll('fill="none"', `fill="${BLUE}"`)}</g>${placeGlyph(name, BLUE, 12, 12, 22)}`,
  )
/**
 * The glyph covers 28 of the 48 units. `placeGlyph` therefore moves it by 24 - 28 / 2 = 10 in both
 * directions and enlarges its 24 units by 28 / 24, about 1.17.
 */
const tile = (name: string, colour: string) =>
  svg(48, 48, `<rect width="48" height="48" rx="12" fill="${colour}"/>${placeGlyph(name, '#fff', 24, 24, 28)}`)
/**
 * The disc touches all four edges, so the corners outside it stay transparent in the PNG.
 */
const badge = (name: string, colour: string) =>
  svg(24, 24, `<circle cx="12" cy="12" r="12" fill="${colour}"/>${placeGlyph(name, '#fff', 12, 12, 14)}`)
/** A map marker: a disc with a white rim. The selected marker is dark with a yellow rim. */
const marker = (name: string, colour: string, selected = false) =>
  svg(
    40,
    40,
    `<circle cx="20" cy="20" r="19" fill="#1b2431" fill-opacity=".25"/><circle cx="20" cy="20" r="18" fill="${selected ? '#ffc400' : '#fff'}"/>` +
      `<circle cx="20" cy="20" r="${selected ? 14.5 : 16}" fill="${selected ? '#1b2431' : colour}"/>${placeGlyph(name, '#fff', 20, 20, 20)}`,
  )

// ---- pictures
const hills = (width: number, height: number) => {
  // The landscape is drawn on a grid of 100 by 100 that is stretched to the picture. At 720 by
  // 300, the factors are 7.2 and 3, so the peak at 42, 30 lands at 302.4, 90.
  const w = width / 100
  const h = height / 100
  const shape = (fill: string, points: string) => `<path fill="${fill}" transform="scale(${w} ${h})" d="${points}"/>`
  // Later shapes cover earlier ones, so the order runs from the sky to the nearest hill. The white
  // cap starts at 42, 30, the peak of the farthest range: move both together. The ranges run down
  // to 100 at the bottom, which leaves no gap below them.
  return (
    `<defs><linearGradient id="sky" x2="0" y2="1"><stop stop-color="#0b6fe0"/><stop offset="1" stop-color="#58a8ff"/></linearGradient></defs>` +
    `<rect width="${width}" height="${height}" fill="url(#sky)"/>` +
    `<circle cx="${width * 0.8}" cy="${height * 0.3}" r="${height * 0.13}" fill="#fff" fill-opacity=".35"/>` +
    shape('#8cc3ff', 'M0 70 14 50 24 60 42 30 56 56 66 44 84 66 100 52V100H0z') +
    shape('#fff', 'M42 30 36.5 39 40 42 42.5 38.5 45.5 43 48 41z') +
    shape('#3d8fee', 'M0 84 18 66 34 80 54 60 74 82 88 70 100 78V100H0z') +
    shape('#1c66c9', 'M0 92C16 82 30 96 48 90S80 80 100 92V100H0z')
  )
}
/**
 * The white flaps must follow the body of the box, because they hide its upper part.
 */
const emptyPicture = svg(
  160,
  120,
  `<ellipse cx="80" cy="104" rx="62" ry="9" fill="#e6eaf0"/>` +
    `<path d="M34 50 80 34l46 16v44l-46 14-46-14z" fill="#f7f9fc" stroke="#b9c4d3" stroke-width="2.5" stroke-linejoin="round"/>` +
    `<path d="M34 50l46 15 46-15M80 65v43" fill="none" stroke="#b9c4d3" stroke-width="2.5" stroke-linejoin="round"/>` +
    `<path d="M34 50l-13 13 46 16 13-14zM126 50l13 13-46 16-13-14z" fill="#fff" stroke="#b9c4d3" stroke-width="2.5" stroke-linejoin="round"/>` +
    `<path d="M62 24l-6-8M80 18V7M98 24l6-8" stroke="#9ccbff" stroke-width="3" stroke-linecap="round"/>`,
)
/**
 * The helmet is painted after the head and covers its upper half. The shoulders end exactly at the
 * lower edge of the picture.
 */
const avatar = svg(
  96,
  96,
  `<rect width="96" height="96" fill="#dfe8f3"/><circle cx="48" cy="40" r="17" fill="#8ea3bd"/><path d="M14 96c0-21 14-33 34-33s34 12 34 33z" fill="#8ea3bd"/>` +
    `<path d="M29 35c0-12 8-19 19-19s19 7 19 19z" fill="${BLUE}"/><rect x="25" y="33" width="46" height="5" rx="2.5" fill="${DARK_BLUE}"/><path d="M44 15h8v13h-8z" fill="${DARK_BLUE}"/>`,
)
/** The app's emblem: a shield with a mountain. */
const emblem = (size: number, share: number) => {
  // `share` is the percentage of the icon that the emblem's grid of 100 units takes up. For 512
  // and 66, the scale is 3.3792, so the grid is 337.92 wide.
  const s = (size * share) / 10_000
  // Centres the grid: (512 - 337.92) / 2 = 87.04 on each side.
  const at = (size - 100 * s) / 2
  return (
    `<g transform="translate(${at} ${at}) scale(${s})"><path fill="#fff" d="M50 4 88 17v31c0 24-15 40-38 49C27 88 12 72 12 48V17z"/>` +
    `<path fill="${BLUE}" d="M19 60 42 30l13 18 8-10 18 22c-6 13-17 22-31 28-14-6-25-15-31-28z"/></g>`
  )
}
/**
 * A maskable icon is cropped by the system to its own shape. Hence that variant passes a corner of
 * 0, so the blue reaches the edges, and a smaller share, which keeps the emblem away from the
 * cropped border.
 */
const appIcon = (corner: number, share: number) =>
  svg(512, 512, `<rect width="512" height="512" rx="${corner}" fill="${BLUE}"/>${emblem(512, share)}`)

const roads = (ground: string, water: string, road: string, wood: string) =>
  `<rect width="160" height="100" fill="${ground}"/><path d="M0 14h52l10 30-24 24H0z" fill="${wood}"/><path d="M100 100c4-26 24-30 60-38v38z" fill="${water}"/>` +
  `<path d="M-4 76 64 52l36-60M64 52l44 22 56 10M20-4l16 68 6 40" fill="none" stroke="#fff" stroke-width="9"/>` +
  `<path d="M-4 76 64 52l36-60M64 52l44 22 56 10" fill="none" stroke="${road}" stroke-width="5"/>`
const streetMap = svg(160, 100, roads('#f2efe6', '#a9d3f5', '#ffd36b', '#cfe8c4'))
const satelliteMap = svg(
  160,
  100,
  `<rect width="160" height="100" fill="#40603c"/><path d="M0 0h70L48 40 0 58z" fill="#557a48"/><path d="M70 0h90v46l-52-8z" fill="#6b7f4e"/><path d="M108 38l52 8v54H84z" fill="#8a8157"/>` +
    `<path d="M0 58l48-18 36 60H0z" fill="#35532f"/><path d="M52-6c-12 34 40 30 30 58s30 30 30 54" fill="none" stroke="#2b4a6b" stroke-width="10"/><path d="M0 26 160 78" stroke="#cfc7a8" stroke-width="2"/>`,
)
/**
 * The group has an opacity of 0.55 and no background, so the map stays translucent in the PNG. The
 * disc is outside the group and is opaque. The main roads are as white as their rims here and look
 * like one wide line.
 */
const offlineMap = svg(
  160,
  100,
  `<g opacity=".55">${roads('#dfe3ea', '#b9c6d6', '#fff', '#cdd5de')}</g><circle cx="80" cy="50" r="25" fill="#566174"/>${placeGlyph('download', '#fff', 80, 50, 28)}`,
)
/**
 * The tip is at the horizontal centre, next to the lower edge. Changing the proportions moves the
 * tip relative to the image.
 */
const pin = svg(
  48,
  60,
  `<path d="M24 59C15 44 4 36 4 23a20 20 0 0 1 40 0c0 13-11 21-20 36z" fill="${RED}" stroke="#fff" stroke-width="3"/><circle cx="24" cy="23" r="8" fill="#fff"/>`,
)
/** A map marker for several points. The map writes their number into the round part. */
const bubble = svg(
  44,
  52,
  `<path d="M22 51c-3-6-7-9-11-12a20 20 0 1 1 22 0c-4 3-8 6-11 12z" fill="${BLUE}" stroke="#fff" stroke-width="2"/>`,
)
const video = svg(
  96,
  96,
  `<rect width="96" height="96" rx="8" fill="#3a4658"/><circle cx="48" cy="48" r="20" fill="#fff" fill-opacity=".92"/><path d="M43 38.5 58 48 43 57.500z" fill="#3a4658"/>`,
)
/**
 * The frame is inset by 1.5 units because half of its line, 1 unit, lies outside the rectangle. At
 * the very edge, that half would be cut off.
 */
const add = svg(
  96,
  96,
  `<rect x="1.5" y="1.5" width="93" height="93" rx="8" fill="#f7f9fc" stroke="#b9c4d3" stroke-width="2" stroke-dasharray="6 5"/><path d="M48 32v32M32 48h32" stroke="#8b95a5" stroke-width="4" stroke-linecap="round"/>`,
)
/**
 * `letters` is either a label or the name of a glyph, and the length decides: `PDF` has three
 * characters and is written as text, `film` has four and is looked up as a glyph. A longer label
 * would thus fail in `glyph`, and a shorter glyph name would appear as text.
 */
const file = (letters: string, colour: string) =>
  svg(
    48,
    48,
    `<path d="M10 3h20l10 10v29a3 3 0 0 1-3 3H10a3 3 0 0 1-3-3V6a3 3 0 0 1 3-3z" fill="${colour}"/><path d="M30 3l10 10H30z" fill="#fff" fill-opacity=".45"/>` +
      (letters.length > 3
        ? placeGlyph(letters, '#fff', 23.5, 29, 22)
        : `<text x="23.5" y="34" font-size="13" font-weight="700" text-anchor="middle" fill="#fff" font-family="sans-serif">${letters}</text>`),
  )

// ---- files: [path, drawing, width in pixels if it is a PNG]
type Picture = [path: string, drawing: string, width?: number]
/**
 * Gives one width to all entries of a group. The width also makes them PNGs: an entry without a
 * width is saved as the SVG itself.
 */
const img = (entries: Record<string, string>, width: number): Picture[] =>
  Object.entries(entries).map(([name, drawing]) => [`static/img/${name}.png`, drawing, width])

/**
 * One row feeds both the tiles in lists and the map markers, so a kind has the same glyph and
 * colour in both places. The columns use some words differently: the marker `collapse` shows the
 * glyph `rockfall`, and the glyph `collapse` belongs to the marker `ground-collapse`. Each row
 * gives two tiles and, through `markers`, two map files.
 */
const kinds: [file: string, marker: string, glyph: string, colour: string][] = [
  ['hp', 'landslide', 'landslide', ORANGE],
  ['bt', 'collapse', 'rockfall', RED],
  ['nsl', 'mud-flow', 'debrisFlow', BLUE],
  ['dmtx', 'ground-collapse', 'collapse', VIOLET],
  ['dmcx', 'surface-subsidence', 'subsidence', TEAL],
  ['dlf', 'ground-fissure', 'fissure', BROWN],
  ['xp', 'slope', 'slope', GREEN],
]
/**
 * The suffix `_2` is the normal marker and `_1` the selected one. For example, `landslide16` gives
 * `landslide16_2.png` with a white rim and `landslide16_1.png` with a yellow one. At 160 pixels,
 * they have four times the 40 units of the drawing.
 */
const markers = (folder: string, entries: Record<string, [glyph: string, colour: string]>): Picture[] =>
  Object.entries(entries).flatMap(([name, [g, colour]]) => [
    [`hybrid/html/img/map-icons/${folder}/${name}_2.png`, marker(g, colour), 160],
    [`hybrid/html/img/map-icons/${folder}/${name}_1.png`, marker(g, colour, true), 160],
  ])

/**
 * Paths are relative to public/. The list drives both the conversion in the browser and the
 * writing of the files, which match their results by order alone. If two entries had the same
 * path, the later one would overwrite the earlier.
 */
const pictures: Picture[] = [
  // Tabs, normal and selected
  ...img(
    {
      home: plain('house', GREY),
      homeHL: activeTab('house'),
      grzl: plain('graduation-cap', GREY),
      grzlHL: activeTab('graduation-cap'),
      yiny: plain('clipboard-list', GREY),
      yinyHL: activeTab('clipboard-list'),
      kp: plain('clipboard-pen', GREY),
      kpHL: activeTab('clipboard-pen'),
      yingyong: plain('layout-grid', GREY),
      yingyongHL: activeTab('layout-grid'),
      user: plain('user-round', GREY),
      userHL: activeTab('user-round'),
    },
    84,
  ),
  // Attachments, downloads, states
  ...img({ add, videoDefaoult: video }, 144),
  ...img(
    {
      remove: badge('x', RED),
      more: plain('sliders-horizontal', '#1b2431'),
      document: plain('paperclip', BLUE),
      xz_xiazai: badge('download', BLUE),
      xz_wancheng: badge('check', GREEN),
      xz_zanting: badge('pause', ORANGE),
      wancheng: badge('check', GREEN),
      chuzhi: badge('clock', '#fe9b02'),
      'start-trail': badge('play', GREEN),
      'end-trail': badge('square', RED),
      LineStart: badge('start', GREEN),
      LineEnd: badge('end', RED),
    },
    72,
  ),
  // Kinds of hazard in lists
  ...kinds.flatMap(([name, , g, colour]) => img({ [`zq_${name}`]: tile(g, colour), [name]: tile(g, colour) }, 96)),
  // Menu entries and list icons of the hazard side
  ...img(
    {
      yy_zaiqing: tile('siren', RED),
      yy_qunfang: tile('id-card', BLUE),
      zbb: tile('calendar-days', TEAL),
      yy_zhiban: tile('notebook-pen', TEAL),
      yy_tongxunlu: tile('contact', BLUE),
      yy_jiance: tile('eye', GREEN),
      yy_paiban: tile('map-pin-check', GREEN),
      zddc: tile('clipboard-plus', BLUE),
      yy_yujing: tile('stamp', ORANGE),
      yy_liuyan: tile('list-checks', ORANGE),
      xpc: tile('footprints', GREEN),
      yy_zhishi: tile('messages-square', VIOLET),
      download: tile('download', BLUE),
      yy_jclb: tile('activity', GREEN),
      yy_yjlb: tile('triangle-alert', ORANGE),
      yy_tzlb: tile('megaphone', BLUE),
      lyb: tile('message-square-text', BLUE),
      yufang: tile('shield-check', GREEN),
      mingbaika: tile('id-card', BLUE),
      bizaika: tile('route', ORANGE),
      banqian: tile('truck', VIOLET),
      zhili: tile('construction', BROWN),
      dt_zaihaidian: tile('mountain', ORANGE),
      dt_zaixianqing: tile('siren', RED),
      dt_qixiang: tile('cloud-rain-wind', BLUE),
      dt_jiance: tile('radio-tower', GREEN),
      dt_dingwei: tile('map-pin', BLUE),
      dis_dingwei: tile('map-pin', BLUE),
      // Training side
      tile_exam: tile('clipboard-list', BLUE),
      tile_theory: tile('book-open', GREEN),
      tile_practice: tile('hard-hat', ORANGE),
    },
    132,
  ),
  // Empty lists
  ['static/img/empty.svg', emptyPicture],
  ...img({ pic_wutu2: emptyPicture, 'mescroll-empty': emptyPicture }, 320),
  // Pictures
  ['static/img/avatar.svg', avatar],
  ['static/img/banner.svg', svg(720, 300, hills(720, 300))],
  ['static/img/file_doc.svg', file('W', '#2b6cd4')],
  ['static/img/file_xls.svg', file('X', GREEN)],
  ['static/img/file_ppt.svg', file('P', ORANGE)],
  ['static/img/file_pdf.svg', file('PDF', RED)],
  ['static/img/file_video.svg', file('film', VIOLET)],
  ['static/img/file_audio.svg', file('music', TEAL)],
  ['static/img/file_other.svg', file('paperclip', GREY)],
  // App icons
  ['static/img/app.svg', appIcon(112, 66)],
  ['static/img/app-192.png', appIcon(112, 66), 192],
  ['static/img/app-512.png', appIcon(112, 66), 512],
  ['static/img/app-maskable.png', appIcon(0, 54), 512],
  // Map pages
  ['hybrid/html/img/base-map.png', streetMap, 240],
  ['hybrid/html/img/statellite-map.png', satelliteMap, 240],
  ['hybrid/html/img/offblack.png', offlineMap, 240],
  ['hybrid/html/img/location.png', pin, 60],
  ['hybrid/html/js/ico/bubble-1.png', bubble, 44],
  ['hybrid/html/js/ol/img/ZHD_崩塌_16.png', marker('rockfall', RED), 160],
  ['hybrid/html/js/ol/img/ZHD_崩塌_32.png', marker('rockfall', RED, true), 160],
  ['hybrid/html/js/ol/images/index/测量距离.png', svg(24, 24, placeGlyph('ruler', BLUE, 12, 12, 22)), 48],
  ['hybrid/html/js/ol/images/index/测量面积.png', svg(24, 24, placeGlyph('square-dashed', BLUE, 12, 12, 22)), 48],
  ['hybrid/html/js/ol/images/index/关闭.png', svg(24, 24, placeGlyph('x', RED, 12, 12, 22)), 48],
  ['Content/map/arrow.png', svg(20, 16, '<path d="M2 1 19 8 2 15l4-7z" fill="#ffcc33" stroke="#b98a00"/>'), 20],
  ...markers('disaster', {
    ...Object.fromEntries(kinds.map(([, name, g, colour]) => [`${name}16`, [g, colour]])),
    dt_zaiqing: ['siren', RED],
    dt_xianqing: ['triangle-alert', ORANGE],
  }),
  ...markers('monitoring', { 'Monitoring-point': ['radio-tower', GREEN] }),
  ...markers('weatherwarning', { 'precipitation-station2': ['cloud-rain', BLUE] }),
  // The map draws these markers at 30 % of their size, and all other markers at 20 %.
  ['hybrid/html/img/map-icons/disaster/fw_zh1.png', marker('mountain', ORANGE), 100],
  ['hybrid/html/img/map-icons/disaster/fw_jy1.png', marker('life-buoy', RED), 100],
  ['hybrid/html/img/map-icons/disaster/fw_zj1.png', marker('user-round', BLUE), 100],
  ['hybrid/html/img/map-icons/disaster/fw_wz1.png', marker('package', GREEN), 100],
]

// ---- drawing
/** Encodes a PNG with only 64 colours. That is enough for these simple drawings and reduces the file to a third. */
function png({ points, width, height }: { points: string; width: number; height: number }): Buffer {
  // Copies the bytes into an array with its own buffer. A `Buffer` may be a section of a larger
  // shared pool, and then `.buffer` would hand foreign bytes to the encoder.
  const raw = Uint8Array.from(Buffer.from(points, 'base64'))
  // The encoder takes a list of frames; a single one gives a still image.
  return Buffer.from(UPNG.encode([raw.buffer], width, height, 64))
}

/**
 * The headless shell is enough here, as no PDF is shown.
 */
const browser = await chromium.launch({ executablePath: findBrowser() })
try {
  const page = await browser.newPage()
  // This function runs inside the web page and can't see variables of the script. The drawings
  // therefore go in as an argument, and the pixels come back as text. `Promise.all` keeps the
  // order of the input, whichever image is decoded first.
  const rendered = await page.evaluate(
    (all) =>
      Promise.all(
        all.map(async ([drawing, width]) => {
          const image = new Image()
          // The drawings contain `#` in their colours, which would end the data of the address if
          // it weren't encoded.
          image.src = `data:image/svg+xml;utf8,${encodeURIComponent(drawing)}`
          // Without this wait, the image might not be loaded yet: its size would be 0 and nothing
          // would be drawn.
          await image.decode()
          const canvas = document.createElement('canvas')
          canvas.width = width
          // Keeps the proportions and rounds, because a canvas has whole pixels. The pin of 48 by
          // 60 units with a width of 60 becomes 60 * 60 / 48 = 75 pixels high.
          canvas.height = Math.round((width * image.height) / image.width)
          const context = canvas.getContext('2d')!
          context.drawImage(image, 0, 0, canvas.width, canvas.height)
          // There are four bytes for each pixel: red, green, blue and opacity. Places that the
          // drawing leaves free keep an opacity of 0.
          const { data } = context.getImageData(0, 0, canvas.width, canvas.height)
          let points = ''
          // Every byte becomes an argument of `String.fromCharCode`, and engines limit the number
          // of arguments, so large images go through in pieces of 32,768 bytes. An icon of 512 by
          // 512 has 1,048,576 bytes, which makes 32 pieces.
          for (let at = 0; at < data.length; at += 0x8000)
            points += String.fromCharCode(...data.subarray(at, at + 0x8000))
          // `btoa` accepts only characters up to 255, which holds because each one stands for a
          // single byte.
          return { points: btoa(points), width: canvas.width, height: canvas.height }
        }),
      ),
    pictures.flatMap(([, drawing, width]) => (width ? [[drawing, width] as [string, number]] : [])),
  )
  let bytes = 0
  for (const [path, drawing, width] of pictures) {
    const file = resolve(root, 'public', path)
    // Takes the next result for each entry with a width. This test must stay the same as the one
    // that selects the drawings for the browser; otherwise pictures would end up under the wrong
    // names.
    const data = width ? png(rendered.shift()!) : Buffer.from(drawing)
    // Also succeeds if the folder already exists.
    mkdirSync(dirname(file), { recursive: true })
    writeFileSync(file, data)
    bytes += data.length
  }
  console.log(`${pictures.length} pictures, ${Math.round(bytes / 1024)} KB`)

  // If a file name is given, draw all pictures on one sheet, for a visual check.
  if (process.argv[2]) {
    // The width decides where the rows of the sheet wrap. The height doesn't limit the sheet,
    // because the screenshot covers the full page.
    await page.setViewportSize({ width: 1000, height: 800 })
    // The sheet shows the SVG drawings even for entries saved as PNG, so the effect of the 64
    // colours isn't visible on it.
    await page.setContent(
      `<body style="font:10px sans-serif;background:#f3f5f9;display:flex;flex-wrap:wrap;gap:10px">${pictures
        .map(([path, drawing]) => {
          const src = `data:image/svg+xml;utf8,${encodeURIComponent(drawing)}`
          const height = /banner|app/.test(path) ? 120 : /map-icons/.test(path) ? 40 : 56
          return `<figure style="margin:0;text-align:center"><img src="${src}" style="height:${height}px"><br>${path.split('/').pop()}</figure>`
        })
        .join('')}`,
    )
    // A relative name is resolved from the working directory, unlike the pictures, which go to
    // public/.
    await page.screenshot({ path: process.argv[2], fullPage: true })
  }
} finally {
  // Runs after an error too, so that no browser process is left behind.
  await browser.close()
}
