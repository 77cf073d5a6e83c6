/* Examinations that are open for sign-up, and the trainee's own examinations, admission cards, certificates and
   results. */
import type { Examine, ExamineSignup } from '../../src/common/training/trainingRecords'
import { timeOnDay } from '../clock'
import { createPdf } from '../pdf'
import { apiRefusal, apiResult, requireTrainingUser } from '../reply'
import type { Rec } from '../store'
import { createId, trainingPageResult, createTrainingLookups } from '../trainingData'
import type { Account, Call, Family } from '../types'

/**
 * Replaces the characters that would break SVG markup with numeric entities, for example "<" with
 * "&#60;".
 */
const escape = (text: string) => text.replace(/[<>&"]/g, (c) => `&#${c.charCodeAt(0)};`)

/**
 * Draws the certificate as an SVG text. The six lines stand 42 units apart from y = 132, so the
 * last one is at 132 + 5 * 42 = 342, inside the height of 400. Names and values come from records
 * and must pass through `escape`; the labels are fixed.
 */
const certificatePicture = (
  holder: string,
  r: Rec,
) => `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 640 400" width="640" height="400" font-family="sans-serif" fill="#1b2431">
<rect width="640" height="400" rx="18" fill="#f7fbff" stroke="#0078ff" stroke-width="4"/><rect width="640" height="76" fill="#0078ff" opacity=".1"/>
<text x="320" y="50" text-anchor="middle" font-size="30" font-weight="700" fill="#005fd0">特种作业操作证</text>
<rect x="466" y="108" width="130" height="166" fill="#e6eaf0"/><circle cx="531" cy="168" r="30" fill="#8b95a5"/><path d="M480 274c0-44 24-64 51-64s51 20 51 64z" fill="#8b95a5"/>
${[
  ['证号', r.certificateNumber],
  ['姓名', holder],
  ['作业类别', r.certificateObjectName],
  ['准操项目', r.operTypeName],
  ['有效期限', r.startDate],
  ['复审日期', r.reviewTime],
]
  .map(([name, value], n) => {
    const y = 132 + n * 42
    return `<text x="40" y="${y}" font-size="19" fill="#566174">${name}</text><text x="146" y="${y}" font-size="20">${escape(String(value))}</text>`
  })
  .join('')}</svg>`

const exams: Family = (server) => {
  const { store } = server
  const { rows, typeNamesOf } = createTrainingLookups(store)
  // The handlers reach a trainee's own records through this filter, so an id that belongs to
  // another user is simply not found.
  const rowsOfUser = (table: string, account: Account) => rows(table).filter((r) => r.userId === account.userId)

  // ---- signing up for examinations
  const offerOf = (o: Rec, account: Account): ExamineSignup => ({
    id: o.id,
    name: o.name,
    examRegionName: o.examRegionName,
    examOrganName: o.examOrganName,
    ...typeNamesOf(o),
    examType: o.examType,
    examSubject: o.examSubject,
    theoryHours: o.theoryHours,
    operHours: o.operHours,
    examCharge: o.examCharge,
    auditstatus: rowsOfUser('examine', account).find((e) => e.offerId === o.id)?.auditstatus ?? null,
    trainOrganId: o.trainOrganId,
    trainSignupId:
      rowsOfUser('trainSignup', account).findLast((s) => s.trainTypeId === o.trainTypeId)?.trainSignupId ?? '',
    examCondition: o.examCondition,
    requirement: o.requirement,
  })
  server.on('GET', '/api/ydxy/home/examineSignupList', (c) => {
    const account = requireTrainingUser(c)
    // Removes the trailing pairs of zeros, so that the rest works as a prefix: 510000 becomes 51
    // and matches the whole province, and 510100 becomes 5101. Only whole pairs at the end go, so
    // 500000 becomes 50 and not 5. An empty region matches every offer.
    const region = c.query('regionId').replace(/(00)+$/, '')
    const found = rows('examOffer').filter(
      (o) =>
        ['certObjectId', 'eligibleTypeId', 'operTypeId'].every((key) => !c.query(key) || c.query(key) === o[key]) &&
        o.regionCode.startsWith(region),
    )
    // Offers are shared by all trainees, but the answer is personal. `auditstatus` is null until
    // the caller has signed up, and `trainSignupId` comes from the caller's last matching training
    // sign-up, or is empty if there is none.
    return trainingPageResult(
      c,
      found.map((o) => offerOf(o, account)),
    )
  })
  server.on('GET', '/api/ydxy/home/examineSignupDetail', (c) => {
    const account = requireTrainingUser(c)
    const offer = store.find('examOffer', 'id', c.query('id'))
    return offer ? apiResult(offerOf(offer, account)) : apiRefusal('考试不存在')
  })
  server.on('POST', '/api/ydxy/home/submitSignupSignup', (c) => {
    const account = requireTrainingUser(c)
    const offer = store.find('examOffer', 'id', c.body.id ?? '')
    if (!offer) return apiRefusal('考试不存在')
    if (offer.closed) return apiRefusal('该考试报名已截止')
    // One sign-up per offer and user. The state of the earlier sign-up does not matter, so a
    // rejected one blocks a new one too.
    if (rowsOfUser('examine', account).some((e) => e.offerId === offer.id)) return apiRefusal('您已报名该考试')
    const start = 30
    // Subject 0 has no practical part. Its practical times and address stay empty, and the
    // admission card then leaves those lines out. The comparison is strict, so offers must store
    // the subject as a number.
    const practical = offer.examSubject !== 0
    // Copies the offer's data into the record and puts it at the front of the table.
    // `llExamArrangeid` starts empty, and no admission card can be downloaded until it is filled.
    rows('examine').unshift({
      examineId: createId('examine'),
      userId: account.userId,
      offerId: offer.id,
      studentId: createId('student'),
      examplanName: offer.name,
      certObjectId: offer.certObjectId,
      eligibleTypeId: offer.eligibleTypeId,
      operTypeId: offer.operTypeId,
      examType: offer.examType,
      examSubject: offer.examSubject,
      examTheoryTime: timeOnDay(start, 9),
      examTheoryEndTime: timeOnDay(start, 11),
      examTheoryAddress: offer.examOrganName,
      examOperTime: practical ? timeOnDay(start + 1, 14) : '',
      examOperEndTime: practical ? timeOnDay(start + 1, 17) : '',
      examOperAddress: practical ? offer.examOrganName : '',
      auditstatus: 1,
      auditReason: '',
      llexamCharge: 56,
      scexamCharge: 150,
      llPayStatus: '0',
      scPayStatus: '0',
      entrustPay: 0,
      theoryScore: '',
      theoryMakeupScore: '',
      llExamArrangeid: '',
    })
    return apiResult(null, '报名成功')
  })

  // ---- examinations of the trainee
  const examineOf = (e: Rec): Examine => {
    // Records store only the ids of their types. The names are looked up for each answer and added
    // to a copy, so the stored record stays as it is.
    const { certObjectName, eligibleTypeName, operTypeName } = typeNamesOf(e)
    return {
      ...(e as Examine),
      certificateObjectExt: certObjectName,
      jobTypeExt: eligibleTypeName,
      unitTypeExt: operTypeName,
    }
  }
  server.on('GET', '/api/ksjg/examine/getMyExamList', (c) => {
    const account = requireTrainingUser(c)
    const state = c.query('auditstatus')
    const found = rowsOfUser('examine', account).filter((e) => !state || String(e.auditstatus) === state)
    return trainingPageResult(c, found.map(examineOf))
  })
  server.on('GET', '/api/ksjg/examine/updataEntrustPay', (c) => {
    const examine = rowsOfUser('examine', requireTrainingUser(c)).find((e) => e.examineId === c.query('examineId'))
    // The payment choice can change only in audit status 4. An id that is unknown or belongs to
    // someone else gets the same refusal.
    if (!examine || String(examine.auditstatus) !== '4') return apiRefusal('该考试不在缴费阶段')
    // Stores 1 for "1" and 0 for any other value.
    examine.entrustPay = Number(c.query('entrustPay') === '1')
    return apiResult(true)
  })
  server.on('GET', '/ksjg/examarrangestudent/downloadCardEntityByUserId', (c) => {
    const account = requireTrainingUser(c)
    // An arrangement id must exist before it is compared. Otherwise a request without
    // `examArrangeid` would match a new sign-up, whose id is empty as well. The parameter `userid`
    // is compared with the `studentId` of the record, not with the account's user id.
    const examine = rowsOfUser('examine', account).find(
      (e) => e.llExamArrangeid && e.llExamArrangeid === c.query('examArrangeid') && e.studentId === c.query('userid'),
    )
    if (!examine) return apiRefusal('准考证尚未生成')
    const lines = [
      '准 考 证',
      `姓名：${account.name}`,
      `身份证号：${account.idCard}`,
      `考试名称：${examine.examplanName}`,
      `理论考试时间：${examine.examTheoryTime}`,
      `理论考试地点：${examine.examTheoryAddress}`,
      ...(examine.examOperTime
        ? [`实操考试时间：${examine.examOperTime}`, `实操考试地点：${examine.examOperAddress}`]
        : []),
      '请携带身份证原件，提前三十分钟到场。',
    ]
    // The PDF is built and kept anew on every download, so it shows the current data of the
    // record.
    const file = { field: 'file', name: 'card.pdf', type: 'application/pdf', data: createPdf(lines) }
    return apiResult(`mediaminio/${server.keepFile(file, 'card')}`)
  })

  // ---- certificates and results
  server.on('GET', '/fzjg_certificate_manage/certificatemanage/getCertificateList', (c) =>
    trainingPageResult(c, rowsOfUser('certificate', requireTrainingUser(c))),
  )
  server.on('POST', '/fzjg_certificate_manage/certificatemanage/CertificateImage', (c) => {
    const account = requireTrainingUser(c)
    const certificate = rowsOfUser('certificate', account).find((r) => r.id === c.query('certificateManageId'))
    if (!certificate) return apiRefusal('证书不存在')
    const data = Buffer.from(certificatePicture(account.name, certificate))
    // The picture is kept once and its path is stored on the certificate. Later calls return this
    // path, so a change to the certificate does not alter a picture that exists already.
    certificate.picture ??= server.keepFile(
      { field: 'file', name: 'card.svg', type: 'image/svg+xml', data },
      'certificate',
    )
    return apiResult(certificate.picture)
  })
  server.on('GET', '/api/tbl/transcript/getPageList', (c: Call) => {
    const account = requireTrainingUser(c)
    // An empty filter accepts every row. Row values are turned into text because query values are
    // text.
    const fits = (r: Rec, key: string) => !c.query(key) || c.query(key) === String(r[key])
    return trainingPageResult(
      c,
      rowsOfUser('transcript', account).filter(
        (r) => fits(r, 'examType') && fits(r, 'examResult') && r.examplanName.includes(c.query('examplanName')),
      ),
    )
  })
}

export default exams
