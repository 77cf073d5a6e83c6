/* Lists of the records of one hazard point. A list is a whole page, which gets the point from its query, or a part of a
   page, which gets the point from its props. */
import type { qcqfApi } from '@/common/hazard/qcqfApi'
import { hazardToken } from '@/common/script/hazardToken'
import { toRefusedList } from '@/common/script/request'
import { usePage } from '@/platform/pages'
import type { Row } from '@/platform/types'
import type { ListTable } from '@/record/list/table'
import { useList } from '@/record/list/useList'

export interface PointProps {
  DISASTERCODE?: string
  DISASTERNAME?: string
}
export const usePointFromPropsOrQuery = ({ DISASTERCODE, DISASTERNAME }: PointProps): Required<PointProps> => {
  const { query } = usePage()
  return {
    DISASTERCODE: DISASTERCODE ?? query.DISASTERCODE ?? '',
    DISASTERNAME: DISASTERNAME ?? query.DISASTERNAME ?? '',
  }
}

export function useRecordListOfPoint(
  props: PointProps,
  ask: typeof qcqfApi.getdzzhsc,
  listOptions: Pick<ListTable<Row, Row>, 'card' | 'tap'>,
) {
  const { DISASTERCODE, DISASTERNAME } = usePointFromPropsOrQuery(props)
  return useList<Row, Row>({
    async load({ page, size }) {
      const { success, data } = await ask(page, size, hazardToken(), DISASTERCODE, DISASTERNAME)
      return success && data?.rows ? { rows: data.rows, total: data.records } : toRefusedList(data)
    },
    pullDown: true,
    ...listOptions,
  })
}
