import type { HazardPoint } from '@/core/records'
import type { Row } from '@/platform/types'
import { opensPage, type OpensRow } from '@/record/form/table'

/**
 * Builds a form row for a hazard point, which the user chooses on a separate page. `take` returns the fields that the
 * record gets from the point.
 */
export const pointPickerRow = (
  label: string,
  field: string,
  take: (point: HazardPoint) => Row,
  more: Partial<Pick<OpensRow, 'star' | 'placeholder' | 'removes'>> = {},
): OpensRow =>
  opensPage(label, field, {
    route: 'pages/application/disasterreport/xzdisaster/selectdisaster',
    answer: { event: 'update' },
    take,
    ...more,
  })
