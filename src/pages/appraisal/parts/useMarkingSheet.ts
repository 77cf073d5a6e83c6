import { examiner } from '@/common/script/examiner'
import { session } from '@/common/script/session'
import { recordFromTrainingReply, useRecord } from '@/components/useRecord'

/** Loads the marking sheet of one examinee for one subject. `id`: key of the sheet. */
export const useMarkingSheet = (id: string) =>
  useRecord(async () => {
    const reply = await examiner.getSheet(session.trainingCredentials(), { id })
    return recordFromTrainingReply(reply)
  })
