/* What the user sees during an upload: its progress, its messages, and its questions. */
import type { ConflictChoice, Decisions, KeptValue } from '@/record/choices'
import type { PendingRow } from './uploadTable'

/** A question that the user answers with yes or no. */
interface YesNoQuestion {
  type: 'yesNo'
  text: string
  yesLabel: string
  /** Label of the button that also says yes to all further questions of this type. */
  yesToAllLabel?: string
  answer(yes: boolean | 'all'): void
}
/** A question about the conflicts of one record. */
interface ConflictQuestion {
  type: 'conflicts'
  title: string
  choices: ConflictChoice[]
  /** Answers that the user has given to these conflicts in an earlier upload. */
  chosen: Decisions
  /** Stores the answers that the user has given so far, for the next upload. */
  storeChosen(chosen: Decisions): void
  /** Takes one answer for each conflict. `undefined`: the user decides later. */
  answer(answers: KeptValue[] | undefined): void
}
export type Question = YesNoQuestion | ConflictQuestion

export interface UploadProgress {
  /** 'stopped': the user or an unexpected error has ended the upload. 'noResponse': the server no longer responds. */
  state: 'idle' | 'running' | 'stopping' | 'done' | 'stopped' | 'noResponse'
  total: number
  sent: number
  /** Name of the record that is being sent. */
  title: string
  /** `GUID` of its row. */
  guid?: string
  failures: { title: string; reason: string }[]
  /** Messages about uploaded records, such as a changed code. */
  notices: { title: string; guid?: string; text: string }[]
  question?: Question
}

/** Questions and messages to the user during the upload of a row. */
export interface UploadDialog extends Pick<PendingRow, 'askYesNo' | 'addNotice'> {
  askAboutConflicts(question: Omit<ConflictQuestion, 'type' | 'answer'>): Promise<KeptValue[] | undefined>
  /** Tells the user that a part of the row was not uploaded, although the upload of the row continues. */
  addFailure(reason: string): void
}

/**
 * Creates the questions and messages of one upload. `progress`: receives the messages. `visibleProgress`: returns the
 * progress that the user sees now, which shows the questions. It belongs to a later upload if this upload was stopped.
 */
export function createUploadDialog(progress: UploadProgress, visibleProgress: () => UploadProgress): UploadDialog {
  /** Shows a question and returns the answer; returns `postponed` if the upload is being stopped. */
  const askQuestion = <T>(createQuestion: (answer: (answer: T) => void) => Question, postponed: T): Promise<T> =>
    new Promise((resolve) => {
      if (visibleProgress().state !== 'running') return resolve(postponed)
      visibleProgress().question = createQuestion((answer) => {
        visibleProgress().question = undefined
        resolve(answer)
      })
    })
  /**
   * Labels of the buttons with which the user has said yes to all questions of one type. Each type has its own label.
   */
  const confirmedLabels = new Set<string | undefined>()
  return {
    async askYesNo(text, yesLabel, yesToAllLabel) {
      // After the user has stopped the upload, nothing may change: they may be working on the record.
      if (confirmedLabels.has(yesToAllLabel) && visibleProgress().state === 'running') return true
      const question = { type: 'yesNo', text, yesLabel, yesToAllLabel } as const
      const answer = await askQuestion<boolean | 'all'>((answer) => ({ ...question, answer }), false)
      if (answer === 'all') confirmedLabels.add(yesToAllLabel)
      return !!answer
    },
    askAboutConflicts: (question) =>
      askQuestion<KeptValue[] | undefined>((answer) => ({ type: 'conflicts', ...question, answer }), undefined),
    addNotice(text) {
      const { title, guid, notices } = progress
      // If the user continues an upload, it can report the same again. Several records can have the same title.
      if (!notices.some((one) => one.guid === guid && one.text === text)) notices.push({ title, guid, text })
    },
    addFailure: (reason) => void progress.failures.push({ title: progress.title, reason }),
  }
}
