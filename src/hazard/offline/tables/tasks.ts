/* Patrol tasks. What changes of them on the phone is that they were patrolled, and the patrol itself tells the server. */
import type { UploadTable } from '../uploadTable'

export default {
  table: 'tbl_task_assignment',
  of: 'GUID',
  after: ['tbl_xc_record'],
  title: ({ DISASTERNAME }) => DISASTERNAME || '巡查任务',
  find: async ({ own }) => ({ key: own.GUID }),
  sends: async (key, record) => ({ keys: [key], row: record }),
} satisfies UploadTable
