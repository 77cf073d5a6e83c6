/* Lists from which the user picks a value for a form: a tap sends the row to the form and closes the list. */
import type { qcqfApi } from '@/common/hazard/qcqfApi'
import { hazardToken } from '@/common/script/hazardToken'
import { readPage } from '@/common/script/request'
import { usePage } from '@/platform/pages'
import type { Row } from '@/platform/types'
import type { Card } from '@/record/list/table'
import { useList } from '@/record/list/useList'

interface ChoiceList {
  ask: typeof qcqfApi.GetZRR
  filter: Row
  search: { field: string; placeholder: string }
  card: (row: Row) => Card
  /** Text for an empty list. */
  empty?: string
  /** Name of the event that sends the row to the form. */
  event: string
}

export function useChoiceList({ ask, filter, search, card, empty, event }: ChoiceList) {
  const page = usePage()
  return useList<Row>({
    filter,
    search: { ...search, reloadsWhenEmptied: true },
    async load({ page, size, filter }) {
      const reply = await ask(page, size, hazardToken(), filter)
      return readPage(reply)
    },
    card,
    empty,
    tap(row) {
      page.bus.emit(event, row)
      page.back()
    },
  })
}

export const createPersonCard = (name: unknown, phone: unknown, row: Row): Card => ({
  icon: '/static/img/avatar.svg',
  title: name,
  lines: [
    { label: '手机:', text: phone },
    { label: '省:', text: row.PROVINCENAME },
    { label: '市:', text: row.CITYNAME },
    { label: '县:', text: row.COUNTYNAME },
    { label: '乡镇:', text: row.DEPTNAME },
  ],
})
