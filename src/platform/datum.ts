/* Converts WGS-84 positions, which satellites give, to GCJ-02, the datum of China's public maps. */
const A = 6378245
const EE = 0.00669342162296594323
const { PI, abs, cos, sin, sqrt } = Math

/** The offset of GCJ-02 from WGS-84 at a point, in degrees. */
export function calculateGcj02Offset(longitude: number, latitude: number): [longitude: number, latitude: number] {
  // The formula works with degrees relative to 105° east and 35° north, and first gives the
  // offsets in metres.
  const x = longitude - 105
  const y = latitude - 35
  const waves = ((20 * sin(6 * x * PI) + 20 * sin(2 * x * PI)) * 2) / 3
  const north =
    -100 +
    2 * x +
    3 * y +
    0.2 * y * y +
    0.1 * x * y +
    0.2 * sqrt(abs(x)) +
    waves +
    ((20 * sin(y * PI) + 40 * sin((y / 3) * PI)) * 2) / 3 +
    ((160 * sin((y / 12) * PI) + 320 * sin((y * PI) / 30)) * 2) / 3
  const east =
    300 +
    x +
    2 * y +
    0.1 * x * x +
    0.1 * x * y +
    0.1 * sqrt(abs(x)) +
    waves +
    ((20 * sin(x * PI) + 40 * sin((x / 3) * PI)) * 2) / 3 +
    ((150 * sin((x / 12) * PI) + 300 * sin((x / 30) * PI)) * 2) / 3
  // Converts the metres to degrees on the ellipsoid. A degree of longitude shrinks with the cosine
  // of the latitude, so only the east offset is divided by it.
  const radians = (latitude / 180) * PI
  const magic = 1 - EE * sin(radians) ** 2
  return [
    (east * 180) / ((A / sqrt(magic)) * cos(radians) * PI),
    (north * 180) / (((A * (1 - EE)) / (magic * sqrt(magic))) * PI),
  ]
}

/**
 * Adds the offset, for example about 0.0062° east and 0.0014° north in Beijing. The input must be
 * WGS-84: a position that is already GCJ-02 would be shifted a second time.
 */
export function toGcj02(longitude: number, latitude: number): [longitude: number, latitude: number] {
  const [east, north] = calculateGcj02Offset(longitude, latitude)
  return [longitude + east, latitude + north]
}
