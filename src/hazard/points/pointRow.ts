import type { Row } from '@/platform/types'
import { opens, type OpensRow } from '@/record/form/table'

/** A form's row for a hazard point, chosen on a page of its own. `take`: what the record keeps of it. */
export const pointRow = (
  label: string,
  field: string,
  take: (point: Row) => Row,
  more: Partial<Pick<OpensRow, 'star' | 'placeholder'>> = {},
): OpensRow =>
  opens(label, field, {
    route: 'pages/application/disasterreport/xzdisaster/selectdisaster',
    answer: { event: 'update' },
    take,
    ...more,
  })
