import { examiner } from '@/common/script/examiner'
import { session } from '@/common/script/session'
import { readTrainingRecord, useRecord } from '@/components/useRecord'

/** The marking sheet of one examinee and subject. */
export const useSheet = (id: string) =>
  useRecord(async () => {
    const reply = await examiner.getSheet(session.trainingCredentials(), { id })
    return readTrainingRecord(reply)
  })
