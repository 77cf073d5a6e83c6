/* Options for the weather on a patrol. Patrols of slopes store a letter, all other patrols store the name. */
import { letterOptions, namedOptions } from '@/core/options'

const WEATHER = '晴天 阴天 多云 小雨 中雨 大雨 暴雨 大暴雨 特大暴雨'
export const weatherNameOptions = namedOptions(WEATHER)
export const weatherLetterOptions = letterOptions(WEATHER)
