/* Invents the details of the sample world: heights, bends of lines, brooks, villages and roads. All details are
   calculated from the position alone, so that neighbouring tiles and different zoom levels match. */
import { createNoise2D } from 'simplex-noise'
import { heightSamples, places, PLACE_RADIUS, rivers, type Place, type Position } from './country'

/** A number between 0 and 1 that looks random but is always the same for the same arguments. */
export function fixedRandom(...numbers: number[]): number {
  let hash = 0x811c9dc5
  for (const number of numbers) hash = Math.imul(hash ^ Math.round(number * 1e6), 0x01000193) + (hash >>> 15)
  hash = Math.imul(hash ^ (hash >>> 16), 0x45d9f3b)
  return ((hash ^ (hash >>> 16)) >>> 0) / 2 ** 32
}

export interface Area {
  west: number
  south: number
  /** Width and height in degrees. */
  span: number
}
/** Whether a position is in the area or at most `margin` degrees away. */
export const isNearArea = ({ west, south, span }: Area, [x, y]: Position, margin: number) =>
  x > west - margin && x < west + span + margin && y > south - margin && y < south + span + margin

// ---- heights

/** Height and relief are calculated at the corners of a grid with this number of lines per degree. */
const GRID = 4
type Land = [height: number, rough: number]
const gridCache = new Map<number, Land>()
function crossing(x: number, y: number): Land {
  const key = x * 10_000 + y
  let found = gridCache.get(key)
  if (!found) {
    let [height, rough, sum] = [0, 0, 0]
    for (let n = 0; n < heightSamples.length; n += 4) {
      const [dx, dy] = [heightSamples[n]! - x / GRID, heightSamples[n + 1]! - y / GRID]
      const away = 0.003 + dx * dx + dy * dy
      const weight = 1 / (away * Math.sqrt(away))
      height += heightSamples[n + 2]! * weight
      rough += heightSamples[n + 3]! * weight
      sum += weight
    }
    gridCache.set(key, (found = [height / sum, rough / sum]))
  }
  return found
}
const eased = (t: number) => t * t * (3 - 2 * t)

/**
 * Returns a function that calculates the height and relief of the land at a position. The function is fast if each
 * position is close to the previous one. Read each result before the next call, which overwrites it.
 */
export function createLandHeightCalculator(): (longitude: number, latitude: number) => Land {
  let [x, y] = [NaN, NaN]
  let corners: Land[] = []
  const result: Land = [0, 0]
  return (longitude, latitude) => {
    const [east, north] = [Math.floor(longitude * GRID), Math.floor(latitude * GRID)]
    if (east !== x || north !== y) {
      ;[x, y] = [east, north]
      corners = [crossing(x, y), crossing(x + 1, y), crossing(x, y + 1), crossing(x + 1, y + 1)]
    }
    const [u, v] = [eased(longitude * GRID - x), eased(latitude * GRID - y)]
    const [a, b, c, d] = [(1 - u) * (1 - v), u * (1 - v), (1 - u) * v, u * v]
    const [sw, se, nw, ne] = corners as [Land, Land, Land, Land]
    result[0] = sw[0] * a + se[0] * b + nw[0] * c + ne[0] * d
    result[1] = sw[1] * a + se[1] * b + nw[1] * c + ne[1] * d
    return result
  }
}
const landAt = createLandHeightCalculator()

const noise = createNoise2D(() => 0.37)
/**
 * Height of ridges and valleys at a position, roughly between -1 and 1. `finest`: width of the smallest ridges, in
 * degrees.
 */
export function calculateRidgeHeight(longitude: number, latitude: number, finest: number): number {
  let [sum, size, width] = [0, 0.6, 0.9]
  for (let n = 0; width > finest; n++) {
    sum += size * (0.6 - 2 * Math.abs(noise(longitude / width + n * 7.3, latitude / width - n * 3.1)))
    size *= 0.52
    width /= 2
  }
  return sum
}

// ---- lines

/** Returns a point beside the middle of the line from `a` to `b`. The line bends if it is drawn through this point. */
export function findBendPoint(a: Position, b: Position, bends: number): Position {
  const aside = (fixedRandom(...a, ...b) - 0.5) * 2 * bends
  return [(a[0] + b[0]) / 2 - (b[1] - a[1]) * aside, (a[1] + b[1]) / 2 + (b[0] - a[0]) * aside]
}
/**
 * Adds bends to a line: in and near the area the line is split until its parts are shorter than `finest`. Outside the
 * area the line stays straight.
 */
export function addBendsToLine(course: Position[], area: Area, finest: number, bends: number): Position[] {
  const line: Position[] = [course[0]!]
  function go(a: Position, b: Position) {
    const length = Math.hypot(b[0] - a[0], b[1] - a[1])
    if (length < finest || !isNearArea(area, a, length * 1.5)) return void line.push(b)
    const middle = findBendPoint(a, b, bends)
    go(a, middle)
    go(middle, b)
  }
  course.slice(1).forEach((to, n) => go(course[n]!, to))
  return line
}

export interface Road {
  rank: number
  course: Position[]
}

/** Returns pairs of places that have no third place between them, so that roads connect only direct neighbours. */
function neighbours<T extends { at: Position }>(all: T[], longest: number): [T, T][] {
  const away = (a: T, b: T) => (a.at[0] - b.at[0]) ** 2 + (a.at[1] - b.at[1]) ** 2
  return all.flatMap((a, n) =>
    all.slice(n + 1).flatMap((b): [T, T][] => {
      const length = away(a, b)
      if (length > longest ** 2) return []
      return all.some((c) => c !== a && c !== b && Math.max(away(a, c), away(b, c)) < length) ? [] : [[a, b]]
    }),
  )
}
const between = (all: Place[], longest: number): Road[] =>
  neighbours(all, longest).map(([a, b]) => ({ rank: Math.max(a.rank, b.rank), course: [a.at, b.at] }))

/** Roads between capitals, cities, counties and towns. */
export const highways: Road[] = [0, 1, 2, 3].flatMap((rank) =>
  between(
    places.filter((place) => place.rank <= rank),
    [14, 5, 1.2, 0.3][rank]!,
  ).filter((line) => line.rank === rank),
)

// ---- invented places

export interface Village {
  name: string
  at: Position
}
const names =
  '青龙 白果 石板 老鹰 大坪 磨子 黄家 水井 观音 二台 楠木 回龙 幸福 红旗 金马 龙池 桂花 高桥 柏树 双河'.split(' ')

/** Villages in and around the area, at most one in each square of `size` degrees. Steep land has fewer villages. */
export function villagesIn({ west, south, span }: Area, size: number): Village[] {
  const found: Village[] = []
  // Include villages around the area, because roads lead to them.
  for (let x = Math.floor(west / size) - 2; x <= (west + span) / size + 2; x++)
    for (let y = Math.floor(south / size) - 2; y <= (south + span) / size + 2; y++) {
      const at: Position = [
        (x + 0.15 + 0.7 * fixedRandom(x, y, 1)) * size,
        (y + 0.15 + 0.7 * fixedRandom(x, y, 2)) * size,
      ]
      if (fixedRandom(x, y, 3) * 1500 < landAt(...at)[1] - 60) continue
      const isStreet = places.some(
        (place) => Math.hypot(place.at[0] - at[0], place.at[1] - at[1]) < PLACE_RADIUS[place.rank]!,
      )
      const ends = isStreet ? '街路巷' : '村坪湾沟坝'
      const name =
        names[Math.floor(fixedRandom(x, y, 4) * names.length)]! + ends[Math.floor(fixedRandom(x, y, 7) * ends.length)]!
      found.push({ at, name })
    }
  return found
}
export const lanesBetween = (villages: Village[], size: number): Position[][] =>
  neighbours(villages, size * 2).map(([a, b]) => [a.at, b.at])

/** Points along the large rivers, towards which brooks flow. */
const shores = rivers.flatMap(({ course }) =>
  course.slice(1).flatMap((to, n) => {
    const from = course[n]!
    const parts = Math.ceil(Math.hypot(to[0] - from[0], to[1] - from[1]) / 0.1)
    return Array.from({ length: parts }, (_, i): Position => [
      from[0] + ((to[0] - from[0]) * i) / parts,
      from[1] + ((to[1] - from[1]) * i) / parts,
    ])
  }),
)
const distances = new Map<string, number>()
function distanceToRiver(x: number, y: number, size: number): number {
  const key = `${x} ${y} ${size}`
  let found = distances.get(key)
  if (found === undefined) {
    const at = spring(x, y, size)
    found = Math.min(...shores.map((shore) => Math.hypot(shore[0] - at[0], shore[1] - at[1])))
    distances.set(key, found)
  }
  return found
}
const spring = (x: number, y: number, size: number): Position => [
  (x + 0.1 + 0.8 * fixedRandom(x, y, 5)) * size,
  (y + 0.1 + 0.8 * fixedRandom(x, y, 6)) * size,
]

/**
 * Brooks in the area. Each brook leads from a spring to the neighbouring spring that is nearest to a river. If the
 * spring itself is nearer to a river than all its neighbours, it has no brook.
 */
export function brooksIn({ west, south, span }: Area, size: number): Position[][] {
  const found: Position[][] = []
  for (let x = Math.floor(west / size) - 1; x <= (west + span) / size + 1; x++)
    for (let y = Math.floor(south / size) - 1; y <= (south + span) / size + 1; y++) {
      let [best, least] = [[x, y] as [number, number], distanceToRiver(x, y, size)]
      for (const [dx, dy] of [-1, 0, 1].flatMap((dx) => [-1, 0, 1].map((dy) => [dx, dy] as const)))
        if (distanceToRiver(x + dx, y + dy, size) < least) {
          best = [x + dx, y + dy]
          least = distanceToRiver(...best, size)
        }
      if (best[0] !== x || best[1] !== y) found.push([spring(x, y, size), spring(...best, size)])
    }
  return found
}
