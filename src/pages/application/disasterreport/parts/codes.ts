/* Names for the codes of disaster reports. Some forms store letters, others digits. */
import { dictionary } from '@/common/script/dictionary'
import { levelColours } from '@/hazard/levels'

const alarmLevels: Record<string, string> = { 1: '小型', 2: '中型', 3: '大型', 4: '特大型' }
const reportKinds: Record<string, string> = { 1: '灾情', 2: '险情' }
export const alarmSourceOptions = ['群众报警', '监测站报警', '上级领导指示', '仪器自动报警', '系统报警'].map(
  (value, n) => ({
    key: String(n + 1),
    value,
  }),
)

export const reportKindName = (code: unknown): string => reportKinds[String(code)] ?? dictionary.name('ZXQLX', code)
export const alarmLevelName = (code: unknown, list = 'DISASTERLEVEL'): string =>
  alarmLevels[String(code)] ?? dictionary.name(list, code)
export const alarmLevelColour = (code: unknown): string | undefined => levelColours[alarmLevelName(code, 'BTXQDJ')]
