/* Pictures from phone cameras are ten times larger than anybody on the other side looks at. */

const LONGEST_SIDE = 2048

/**
 * A smaller JPEG, or nothing when the browser cannot read the picture or it would not get smaller. `shortestSide`: a
 * panorama stays larger, so that a tile cut out of it is still sharp.
 */
export async function shrink(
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
  const pen = canvas.getContext('2d')!
  // JPEG has no transparency; drawings would turn black.
  pen.fillStyle = '#fff'
  pen.fillRect(0, 0, canvas.width, canvas.height)
  pen.drawImage(bitmap, 0, 0, canvas.width, canvas.height)
  bitmap.close()
  const made = await new Promise<Blob | null>((done) => canvas.toBlob(done, 'image/jpeg', quality))
  return made && made.size < picture.size ? made : undefined
}
