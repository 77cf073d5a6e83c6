/* Messages of the training side to its users. */
import type { AssumedPaths, Message } from '../../src/common/training/assumedTraining'
import { timeOnDay } from '../clock'
import { apiRefusal, apiResult, requireTrainingUser } from '../reply'
import { trainingPageResult } from '../trainingData'
import type { Account, Family } from '../types'

const list: AssumedPaths['messages'] = '/api/msg/list'
const detail: AssumedPaths['message'] = '/api/msg/detail'

type Text = [module: Message['module'], title: string, content: string]
/**
 * The order counts: `send` derives the id, age and read state of a message from its position.
 */
const forTrainees: Text[] = [
  ['ExamarrangeStudent', '考试安排通知', '您报名的低压电工作业考试已安排考场，请按准考证上的时间和地点参加考试。'],
  ['Examine', '报名审核结果', '您的考试报名已审核通过，请在考试前完成缴费。'],
  ['Transcript', '考试成绩已公布', '您参加的考试已出成绩，可在成绩管理中查看。'],
  ['Certificate', '证书已制作完成', '您的特种作业操作证已制作完成，可在证件中查看并下载。'],
  ['Notice', '培训签到提醒', '请按时到培训地点签到，迟到十五分钟以上不计学时。'],
]
const forExaminers: Text[] = [
  ['ArrangeExaminer', '新的考评任务', '您有2项考评任务待确认，请在首页的考评任务中处理。'],
  ['Notice', '考评纪律提醒', '考评前请核验考生身份，评分表签字后不能修改。'],
]

const messages: Family = (server) => {
  const { store } = server
  server.seed((fresh) => {
    const send = (to: Account | undefined, texts: Text[]) =>
      texts.forEach(([module, title, content], n) => {
        // `find` gives undefined when no account has the role; that group's messages are then
        // skipped.
        if (!to) return
        // Positions 0, 1 and 2 give messages from one, three and five days ago. The first two are
        // unread, and later ones count as read.
        const message: Message = {
          id: `message-${to.account}-${n + 1}`,
          title,
          content,
          module,
          sendTime: timeOnDay(-n * 2 - 1, 10.5),
          isRead: n > 1 ? 1 : 0,
        }
        // `userId` is added only to the stored row, as the key by which `messagesOfUser` selects.
        fresh.rows('message').push({ userId: to.userId, ...message })
      })
    send(
      server.accounts.find((a) => a.role === 'xy'),
      forTrainees,
    )
    send(
      server.accounts.find((a) => a.role === 'pky'),
      forExaminers,
    )
  })

  // Both routes search only within this selection, so the id of another user's message is refused
  // just like an unknown id.
  const messagesOfUser = (account: Account) => store.rows('message').filter((m) => m.userId === account.userId)
  // Leaves out `content`, which only the detail call returns. Listing doesn't mark anything as
  // read.
  server.on('GET', list, (c) =>
    trainingPageResult(
      c,
      messagesOfUser(requireTrainingUser(c)).map(({ content: _, ...m }) => m),
    ),
  )
  server.on('GET', detail, (c) => {
    const found = messagesOfUser(requireTrainingUser(c)).find((m) => m.id === c.query('id'))
    if (!found) return apiRefusal('消息不存在')
    // `found` is the stored row itself, not a copy, so the next list shows the message as read
    // too.
    found.isRead = 1
    return apiResult(found)
  })
}

export default messages
