/* Options for the weather on a patrol. Patrols of slopes store a letter, all other patrols store the name. */
import { letterOptions, namedOptions } from '@/core/options'

const WEATHER = '晴天 阴天 多云 小雨 中雨 大雨 暴雨 大暴雨 特大暴雨'
export const weatherNames = namedOptions(WEATHER)
export const weatherLetters = letterOptions(WEATHER)
