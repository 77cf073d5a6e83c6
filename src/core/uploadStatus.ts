import type { Row } from '@/platform/types'

/**
 * Returns the status columns of a local row after the user has edited it. If the server has the row, `ISUPLOAD` becomes
 * 3 (changed since the upload). If the server doesn't have the row, `ISUPLOAD` stays 1 (new).
 */
export const statusAfterEdit = ({ ISUPLOAD, DATASTATUS }: Row): Row => ({
  ...(String(ISUPLOAD) === '2' && { ISUPLOAD: '3' }),
  DATASTATUS: ['1', '2'].includes(String(DATASTATUS)) ? '2' : '5',
})
