import type { Row } from '@/platform/types'

/** Returns the status of a local row after an edit: an uploaded row counts as changed, and a new row stays new. */
export const statusAfterEdit = ({ ISUPLOAD, DATASTATUS }: Row): Row => ({
  ...(String(ISUPLOAD) === '2' && { ISUPLOAD: '3' }),
  DATASTATUS: ['1', '2'].includes(String(DATASTATUS)) ? '2' : '5',
})
