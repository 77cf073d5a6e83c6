import type { Row } from '@/platform/types'

/**
 * Returns the status columns of a local row after the user has edited it. A row that the server has is now marked as
 * changed. A row that the server doesn't have is still marked as new.
 */
export const statusAfterEdit = ({ ISUPLOAD, DATASTATUS }: Row): Row => ({
  ...(String(ISUPLOAD) === '2' && { ISUPLOAD: '3' }),
  DATASTATUS: ['1', '2'].includes(String(DATASTATUS)) ? '2' : '5',
})
