/* Rows that the survey records of several kinds have letter for letter. */
import { dict } from '@/record/codes'
import { each, group, named, plain, when, type ViewItem } from '@/record/view/table'

/** One sign of deformation. */
export const sign = (n: number): ViewItem[] => [
  named(`名称${n}`, `DISTORTIONSIGN${n}`, dict('DISTORTIONSIGN1BT')),
  plain(`部位${n}`, `DISTORTIONPLACE${n}`),
  plain(`特征${n}`, `DISTORTIONCHARACTER${n}`),
  plain(`初现时间${n}`, `DISTORTIONINITDATE${n}`),
]
/** Seven, and an eighth that few records hold. */
export const signs: ViewItem[] = [...each(7, sign), group(when('DISTORTIONSIGN8', Boolean), sign(8))]
