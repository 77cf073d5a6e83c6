/* Counties with hazard points: a position near the middle, and the number of points. */
export const hazardCounties: { code: string; longitude: number; latitude: number; points: number }[] = [
  { code: '510181', longitude: 103.62, latitude: 31.06, points: 46 },
  { code: '510182', longitude: 103.88, latitude: 31.15, points: 12 },
  { code: '510184', longitude: 103.55, latitude: 30.7, points: 9 },
  { code: '510129', longitude: 103.4, latitude: 30.62, points: 8 },
  { code: '513221', longitude: 103.5, latitude: 31.42, points: 14 },
  { code: '513223', longitude: 103.82, latitude: 31.72, points: 9 },
  { code: '510726', longitude: 104.35, latitude: 31.86, points: 8 },
  { code: '511824', longitude: 102.33, latitude: 29.2, points: 6 },
  { code: '513401', longitude: 102.24, latitude: 27.86, points: 5 },
  { code: '500236', longitude: 109.46, latitude: 31.0, points: 4 },
  { code: '530627', longitude: 104.87, latitude: 27.44, points: 4 },
  // The county where classes and examinations take place.
  { code: '510105', longitude: 104.0657, latitude: 30.6594, points: 0 },
]

/**
 * Starts from the first county, because `reduce` gets no initial value, so the list must never be
 * empty. Counties with 0 points can be chosen too.
 */
export const findNearestCounty = (longitude: number, latitude: number) =>
  hazardCounties.reduce((best, place) => {
    // The squared distance is enough, because only the order of distances matters. It is measured
    // in degrees, not metres.
    const away = (p: typeof place) => (p.longitude - longitude) ** 2 + (p.latitude - latitude) ** 2
    // The strict comparison keeps the earlier county when two are equally near, so the list order
    // decides ties.
    return away(place) < away(best) ? place : best
  })
