import type { Row } from '@/platform/types'

/** Points that wait for an approval or are written off stay as they are, whoever changes them from where. */
export const isOpenToChanges = ({ AUDITSTATUS }: Row): boolean =>
  ['', '0', '2', '5', '6'].includes(String(AUDITSTATUS ?? ''))
export const UNDER_APPROVAL = '此灾害点存在审核数据，不可操作！'
