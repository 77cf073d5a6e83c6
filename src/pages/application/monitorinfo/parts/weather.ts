/* Weather on a patrol of a watched point (群测群防巡查). The record stores a letter for slopes, otherwise the name. */
import { toOptionsWithLetterCodes, optionsWithoutCodes } from '@/core/options'

const WEATHER = '晴天 阴天 多云 小雨 中雨 大雨 暴雨 大暴雨 特大暴雨'
export const weatherNameOptions = optionsWithoutCodes(WEATHER)
export const weatherLetterOptions = toOptionsWithLetterCodes(WEATHER)
