/* Rows that the survey records of several kinds have letter for letter. */
import { dict } from '@/record/codes'
import { each, fieldsOf, group, ifAny, named, plain, type ViewItem } from '@/record/view/table'

/** One sign of deformation. */
export const sign = (n: number): ViewItem[] => [
  named(`名称${n}`, `DISTORTIONSIGN${n}`, dict('DISTORTIONSIGN1BT')),
  plain(`部位${n}`, `DISTORTIONPLACE${n}`),
  plain(`特征${n}`, `DISTORTIONCHARACTER${n}`),
  plain(`初现时间${n}`, `DISTORTIONINITDATE${n}`),
]
const eighth = sign(8)
/** Seven, and an eighth that few records hold. */
export const signs: ViewItem[] = [...each(7, sign), group(ifAny(...eighth.flatMap(fieldsOf)), eighth)]
