export type Direction = 'up' | 'down' | 'left' | 'right'

/** Returns the direction of a drag, from the first and last point of the touch. `undefined`: a tap. */
export function dragDirection(from: { x: number; y: number }, to: { x: number; y: number }): Direction | undefined {
  const [dx, dy] = [to.x - from.x, to.y - from.y]
  if (Math.abs(dx) < 2 && Math.abs(dy) < 2) return undefined
  const angle = (Math.atan2(dy, dx) * 180) / Math.PI
  if (angle >= -135 && angle <= -45) return 'up'
  if (angle > 45 && angle < 135) return 'down'
  return Math.abs(angle) >= 135 ? 'left' : 'right'
}
