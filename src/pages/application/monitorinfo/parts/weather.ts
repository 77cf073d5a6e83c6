/* The weather on a patrol: patrols of slopes store a letter for it, all others its name. */
import { letters, names } from '@/core/options'

const WEATHER = '晴天 阴天 多云 小雨 中雨 大雨 暴雨 大暴雨 特大暴雨'
export const weatherNames = names(WEATHER)
export const weatherLetters = letters(WEATHER)
