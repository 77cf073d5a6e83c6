/* Compresses photos: phone cameras make them ten times larger than anyone needs. */

const LONGEST_SIDE = 2048

/**
 * Returns a smaller JPEG of a picture. `undefined`: the picture is a GIF, the browser can't read it, or the JPEG would
 * not be smaller. `shortestSide` keeps a panorama larger, so that a square part of it is still sharp.
 */
export async function compressPhoto(
  picture: Blob,
  quality: number,
  longestSide = LONGEST_SIDE,
  shortestSide = 0,
): Promise<Blob | undefined> {
  if (picture.type === 'image/gif') return undefined
  const bitmap = await createImageBitmap(picture).catch(() => undefined)
  if (!bitmap) return undefined
  const [shorter, longer] = [bitmap.width, bitmap.height].sort((a, b) => a - b) as [number, number]
  const scale = Math.min(1, LONGEST_SIDE / longer, Math.max(longestSide / longer, shortestSide / shorter))
  const canvas = document.createElement('canvas')
  canvas.width = Math.round(bitmap.width * scale)
  canvas.height = Math.round(bitmap.height * scale)
  const context = canvas.getContext('2d')!
  // JPEG has no transparency: without a white background, drawings would turn black.
  context.fillStyle = '#fff'
  context.fillRect(0, 0, canvas.width, canvas.height)
  context.drawImage(bitmap, 0, 0, canvas.width, canvas.height)
  bitmap.close()
  const result = await new Promise<Blob | null>((done) => canvas.toBlob(done, 'image/jpeg', quality))
  return result && result.size < picture.size ? result : undefined
}
