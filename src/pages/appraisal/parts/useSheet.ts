import { examiner } from '@/common/script/examiner'
import { session } from '@/common/script/session'
import { recordFromTrainingReply, useRecord } from '@/components/useRecord'

/** The marking sheet of one examinee and subject. */
export const useMarkingSheet = (id: string) =>
  useRecord(async () => {
    const reply = await examiner.getSheet(session.trainingCredentials(), { id })
    return recordFromTrainingReply(reply)
  })
