/* Draws any area of the sample world as a map, as satellite imagery, or as a transparent layer of place names. */
import { createRequire } from 'node:module'
import { createCanvas, Path2D, type Canvas, type SKRSContext2D } from '@napi-rs/canvas'
import { feature } from 'topojson-client'
import type { GeometryCollection, Topology } from 'topojson-specification'
import { places, PLACE_RADIUS, rivers, type Position } from './country'
import {
  findBendPoint,
  brooksIn,
  fixedRandom,
  highways,
  createLandHeightCalculator,
  lanesBetween,
  isNearArea,
  calculateRidgeHeight,
  villagesIn,
  addBendsToLine,
  type Area,
} from './terrain'

export type MapLook = 'map' | 'imagery' | 'labels'
type Colour = [red: number, green: number, blue: number]

interface Style {
  sea: string
  river: string
  /** Colours of a road's border and of its surface. */
  road: [string, string]
  highway: [string, string]
  town: string
  mark: string
  /** Colours of the land by height. */
  land: [height: number, colour: Colour][]
  /** Strength of the shading of slopes. */
  relief: number
}
const styles: Record<'map' | 'imagery', Style> = {
  map: {
    sea: '#a9d3ec',
    river: '#84bfe4',
    road: ['#c9c5ba', '#ffffff'],
    highway: ['#d9a441', '#ffd87c'],
    town: '#dcd6cc',
    mark: 'rgb(60 70 80 / 0.5)',
    land: [
      [0, [226, 238, 211]],
      [600, [233, 240, 214]],
      [1500, [238, 235, 208]],
      [3000, [233, 222, 196]],
      [4500, [240, 234, 222]],
      [9000, [252, 252, 252]],
    ],
    relief: 0.2,
  },
  imagery: {
    sea: '#0f2f4a',
    river: '#2f5560',
    road: ['#6d6d5e', '#a5a191'],
    highway: ['#6d6d5e', '#bdb7a4'],
    town: '#8b8a80',
    mark: 'rgb(255 255 255 / 0.5)',
    land: [
      [0, [112, 132, 84]],
      [600, [104, 126, 76]],
      [1500, [66, 98, 58]],
      [3000, [86, 104, 68]],
      [4200, [138, 130, 104]],
      [5200, [222, 226, 230]],
      [9000, [240, 244, 248]],
    ],
    relief: 0.6,
  },
}

/** Colours by height, in steps of 25 m. */
const shades = (land: Style['land']) =>
  Array.from({ length: 260 }, (_, step): Colour => {
    const next = Math.max(
      1,
      land.findIndex(([top]) => top > step * 25),
    )
    const [[low, from], [high, to]] = [land[next - 1]!, land[next]!]
    const part = Math.min(1, (step * 25 - low) / (high - low))
    return from.map((value, i) => value + (to[i]! - value) * part) as Colour
  })
const colours = { map: shades(styles.map.land), imagery: shades(styles.imagery.land) }

/**
 * Some outlines cross the date line, where the longitude jumps from 180 to -180. Returns such an outline without the
 * jump, and two copies of it, 360 degrees to the west and to the east. So the parts on both sides of the date line are
 * drawn.
 */
function acrossDateLine(ring: number[][]): number[][][] {
  let [turn, last] = [0, ring[0]![0]!]
  const course = ring.map(([x, y]) => {
    if (Math.abs(x! - last) > 180) turn += x! > last ? -360 : 360
    last = x!
    return [x! + turn, y!]
  })
  if (course.every(([x], n) => x === ring[n]![0])) return [ring]
  const [start, end] = [course[0]![0]!, course.at(-1)![0]!]
  // If the outline goes around the south pole, connect its two ends along the pole.
  if (Math.abs(end - start) > 180) course.push([end, -90], [start, -90])
  return [-360, 0, 360].map((aside) => course.map(([x, y]) => [x! + aside, y!]))
}

let shape: Path2D | undefined
/** Outline of all land of the world, in degrees. It is loaded only once. */
function landShape(): Path2D {
  if (!shape) {
    const world = createRequire(import.meta.url)('world-atlas/land-50m.json') as Topology<{ land: GeometryCollection }>
    const polygons = feature(world, world.objects.land).features.flatMap(({ geometry }) =>
      geometry.type === 'Polygon'
        ? [geometry.coordinates]
        : geometry.type === 'MultiPolygon'
          ? geometry.coordinates
          : [],
    )
    shape = new Path2D(
      polygons
        .flat()
        .flatMap(acrossDateLine)
        .map((ring) => `M${ring.map((at) => at.join(' ')).join('L')}Z`)
        .join(''),
    )
  }
  return shape
}

/** Size of a cell in pixels. The height of the land is calculated only once for each cell. */
const CELL = 8
/** Blur radius in cells, which makes the sides of valleys smooth. */
const BLUR = 9
/** How far rivers, brooks and roads bend to the side, relative to their length. */
const BENDS = { river: 0.22, brook: 0.3, road: 0.12 }
/**
 * Sizes of the squares, in degrees, that contain at most one village. Smaller squares are used at higher zoom levels,
 * so that more villages appear.
 */
const VILLAGES = [0.04, 0.008, 0.0016]
const FONTS = '"WenQuanYi Micro Hei", "Noto Sans CJK SC", "PingFang SC", "Microsoft YaHei", sans-serif'

/** The area to draw, and the conversion of positions to pixels. */
interface Sheet {
  area: Area
  edge: number
  /** Degrees per pixel. */
  fine: number
  at(position: Position): Position
  /** Path of the lines, with their bends. */
  trace(courses: Position[][], bends: number): Path2D
}
function sheetOf(area: Area, edge: number): Sheet {
  const fine = area.span / edge
  const at = ([x, y]: Position): Position => [(x - area.west) / fine, edge - (y - area.south) / fine]
  const drawn = (course: Position[], bends: number) =>
    addBendsToLine(course, area, fine * 6, bends).map((to) =>
      at(to)
        .map((n) => n.toFixed(1))
        .join(' '),
    )
  const trace = (courses: Position[][], bends: number) =>
    new Path2D(courses.map((course) => `M${drawn(course, bends).join('L')}`).join(''))
  return { area, edge, fine, at, trace }
}

interface Stream {
  path: Path2D
  width: number
  /** Width of the valley in pixels. */
  valley: number
}
function streamsOn({ area, fine, trace }: Sheet): Stream[] {
  const great = rivers
    .filter(({ rank }) => fine < [1, 0.03, 0.005][rank]!)
    .map(({ rank, course }) => ({
      path: trace([course], BENDS.river),
      // The width is given in degrees, but never becomes too thin to see.
      width: Math.max([2.2, 1.6, 1.2][rank]!, [0.008, 0.0025, 0.0009][rank]! / fine),
      valley: 0.05 / fine,
    }))
  const brooks = [0.12, 0.02]
    .filter((size) => size / fine > 70 && size / fine < 9000)
    .map((size) => ({
      path: trace(brooksIn(area, size), BENDS.brook),
      width: Math.max(0.8, (size * 0.0012) / fine),
      valley: (size * 0.15) / fine,
    }))
  return [...great, ...brooks]
}

/**
 * Depth of the valley in each cell. The array holds the pixels of a picture, with four values for each pixel. The last
 * of the four values, the opacity, is the depth.
 */
function valleysOf(streams: Stream[], cells: number): Uint8ClampedArray {
  const canvas = createCanvas(cells + 2 * BLUR, cells + 2 * BLUR)
  const pen = canvas.getContext('2d')
  pen.setTransform(1 / CELL, 0, 0, 1 / CELL, 1 + BLUR, 1 + BLUR)
  pen.lineCap = pen.lineJoin = 'round'
  pen.strokeStyle = 'rgb(0 0 0 / 0.3)'
  for (const { path, width, valley } of streams) {
    // At this zoom level the valley fills the whole picture, so its sides are not visible.
    if (valley > 400) continue
    for (const part of [1, 0.7, 0.4, 0.1]) {
      pen.lineWidth = width + valley * part
      pen.stroke(path)
    }
  }
  const smooth = createCanvas(cells, cells).getContext('2d')
  smooth.filter = `blur(${BLUR / 3}px)`
  smooth.drawImage(canvas, -BLUR, -BLUR)
  return smooth.getImageData(0, 0, cells, cells).data
}

function drawLand(pen: SKRSContext2D, { area, edge, fine }: Sheet, streams: Stream[], look: 'map' | 'imagery') {
  // Add one cell on each side, so that the colours match those of the neighbouring tiles.
  const cells = edge / CELL + 2
  const step = CELL * fine
  const valleys = valleysOf(streams, cells)
  const heights = new Float32Array(cells * cells)
  const landAt = createLandHeightCalculator()
  for (let row = 0, n = 0; row < cells; row++)
    for (let column = 0; column < cells; column++, n++) {
      const [x, y] = [area.west + (column - 0.5) * step, area.south + area.span - (row - 0.5) * step]
      const [height, rough] = landAt(x, y)
      heights[n] = height + rough * calculateRidgeHeight(x, y, step * 2) * (1 - (0.85 * valleys[n * 4 + 3]!) / 255)
    }

  const { relief } = styles[look]
  const small = createCanvas(cells, cells)
  const paper = small.getContext('2d')
  const picture = paper.createImageData(cells, cells)
  const { data } = picture
  // Exaggerate slopes at low zoom levels, where they would not be visible.
  const steep = (1 + 35 * Math.sqrt(fine)) / (2 * step * 111_000)
  for (let row = 0, n = 0; row < cells; row++)
    for (let column = 0; column < cells; column++, n++) {
      const [left, right] = [column ? n - 1 : n, column < cells - 1 ? n + 1 : n]
      const [above, below] = [row ? n - cells : n, row < cells - 1 ? n + cells : n]
      // The light comes from the north-west.
      const slope = (heights[right]! - heights[left]! + heights[below]! - heights[above]!) * steep
      const light = 1 + relief * (slope / (1 + Math.abs(slope)) - 0.2)
      const colour = colours[look][Math.max(0, Math.min(259, Math.round(heights[n]! / 25)))]!
      for (let i = 0; i < 3; i++) data[n * 4 + i] = colour[i]! * light
      data[n * 4 + 3] = 255
    }
  paper.putImageData(picture, 0, 0)
  pen.drawImage(small, -CELL, -CELL, cells * CELL, cells * CELL)
}

function drawSea(pen: SKRSContext2D, { area: { west, south }, edge, fine }: Sheet) {
  const sea = new Path2D('M-800 -200H800V200H-800Z')
  sea.addPath(landShape())
  pen.save()
  pen.setTransform(1 / fine, 0, 0, -1 / fine, -west / fine, edge + south / fine)
  pen.fill(sea, 'evenodd')
  pen.restore()
}

function drawTowns(pen: SKRSContext2D, { area, fine, trace }: Sheet) {
  for (const { at, rank } of places) {
    const reach = PLACE_RADIUS[rank]!
    if (reach / fine < 2 || !isNearArea(area, at, reach * 1.5)) continue
    const outline = Array.from({ length: 15 }, (_, n): Position => {
      const away = reach * (0.6 + 0.7 * fixedRandom(...at, n % 14))
      return [at[0] + away * Math.cos((n / 7) * Math.PI), at[1] + away * Math.sin((n / 7) * Math.PI)]
    })
    pen.fill(trace([outline], 0.25))
  }
}

function drawRoads(pen: SKRSContext2D, { area, fine, trace }: Sheet, { road, highway }: Style) {
  const lanes = VILLAGES.filter((size) => size / fine > 45 && size / fine < 12_000).map((size) => ({
    path: trace(lanesBetween(villagesIn(area, size), size), BENDS.road),
    width: Math.max(1, (size * 0.006) / fine),
    colours: road,
  }))
  const highroads = [3, 2, 1, 0]
    .filter((rank) => fine < [0.08, 0.02, 0.003, 0.0008][rank]!)
    .map((rank) => ({
      path: trace(
        highways.filter((line) => line.rank === rank).map(({ course }) => course),
        BENDS.road,
      ),
      width: Math.max([2, 1.6, 1.4, 1.2][rank]!, [0.0004, 0.0003, 0.0002, 0.0001][rank]! / fine),
      colours: rank < 3 ? highway : road,
    }))
  // Draw all borders before all surfaces, so that no line separates roads where they meet.
  for (const surface of [0, 1] as const)
    for (const { path, width, colours } of [...lanes, ...highroads]) {
      // Thin roads have no space for a border.
      if (!surface && width < 1.2) continue
      pen.strokeStyle = colours[surface]
      pen.lineWidth = surface ? width : width + 1.6
      pen.stroke(path)
    }
}

/** Draws an area as a square picture. `mark` is a small text in its corner; a layer of place names does not show it. */
export function drawMapOfArea(area: Area, edge: number, look: MapLook, mark = ''): Canvas {
  const canvas = createCanvas(edge, edge)
  const pen = canvas.getContext('2d')
  const sheet = sheetOf(area, edge)
  pen.lineCap = pen.lineJoin = 'round'
  if (look === 'labels') {
    drawNames(pen, sheet)
    return canvas
  }
  const style = styles[look]
  const streams = streamsOn(sheet)
  drawLand(pen, sheet, streams, look)
  pen.fillStyle = style.sea
  drawSea(pen, sheet)
  pen.fillStyle = style.town
  drawTowns(pen, sheet)
  pen.strokeStyle = style.river
  for (const { path, width } of streams) {
    pen.lineWidth = width
    pen.stroke(path)
  }
  drawRoads(pen, sheet, style)
  pen.font = `9px ${FONTS}`
  pen.fillStyle = style.mark
  pen.fillText(mark, 4, 11)
  return canvas
}

/**
 * The largest number of degrees per pixel at which the names of places are drawn, by the rank of the place. If the map
 * showed a larger area, it would contain too many names.
 */
const NAME_LIMITS = [0.08, 0.012, 0.0023, 0.0006]

function drawNames(pen: SKRSContext2D, { area, fine, at: onPaper }: Sheet) {
  pen.textAlign = 'center'
  pen.textBaseline = 'middle'
  const write = (text: string, place: Position, size: number, colour: string) => {
    if (!isNearArea(area, place, size * 5 * fine)) return
    const [x, y] = onPaper(place)
    pen.font = `${size}px ${FONTS}`
    pen.lineWidth = 3
    pen.strokeStyle = 'rgb(255 255 255 / 0.85)'
    pen.strokeText(text, x, y)
    pen.fillStyle = colour
    pen.fillText(text, x, y)
  }
  for (const { name, rank, course } of rivers) {
    if (fine > [0.02, 0.004, 0.001][rank]!) continue
    course.slice(1).forEach((to, n) => {
      if (Math.hypot(to[0] - course[n]![0], to[1] - course[n]![1]) / fine > 240)
        write(name, findBendPoint(course[n]!, to, BENDS.river), 12, '#2f7cb0')
    })
  }
  for (const size of VILLAGES)
    if (size / fine > 110 && size / fine < 3000)
      for (const { name, at } of villagesIn(area, size)) write(name, at, 11, '#6a6a62')
  for (const { name, at, rank } of places)
    if (fine < NAME_LIMITS[rank]!) write(name, at, [15, 14, 13, 12][rank]!, rank < 2 ? '#1f2630' : '#3c444f')
}
