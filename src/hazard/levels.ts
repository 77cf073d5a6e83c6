/* The severity level of a disaster, as lists show it. */
import { dictionary } from '@/common/script/dictionary'

/** Colour of a level, by the name of the level. */
export const levelColours: Record<string, string | undefined> = {
  特大型: 'red',
  大型: '#f60',
  中型: '#ff4d43',
  小型: '#0c96ae',
}

/** Returns the line of a list card that shows the severity level of a point. */
export function levelLine(level: unknown) {
  const text = dictionary.name('DISASTERLEVEL', level)
  return { label: '灾情等级：', text, colour: levelColours[text], isLevel: true }
}
