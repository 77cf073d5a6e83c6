import type { Row } from '@/platform/types'

/**
 * The status of a row on the phone after a change: one that was in step with the server counts as changed since, what
 * was added here stays added.
 */
export const changedStatus = ({ ISUPLOAD, DATASTATUS }: Row): Row => ({
  ...(String(ISUPLOAD) === '2' && { ISUPLOAD: '3' }),
  DATASTATUS: ['1', '2'].includes(String(DATASTATUS)) ? '2' : '5',
})
