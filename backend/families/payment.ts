/* Examination fees. Each fee has at most one open order. To pay an order, the user opens the URL in its QR code. */
import { toBuffer } from 'qrcode'
import { apiRefusal, apiResult, requireTrainingUser } from '../reply'
import type { Rec } from '../store'
import { createId } from '../trainingData'
import type { Call, Family } from '../types'

/**
 * The keys are the values of `payCategory`. `charge` and `paid` name the columns of an `examine`
 * row that hold the amount and the payment status of that fee.
 */
const fees: Record<string, { charge: string; paid: string }> = {
  1: { charge: 'llexamCharge', paid: 'llPayStatus' },
  2: { charge: 'scexamCharge', paid: 'scPayStatus' },
}

const payment: Family = (server) => {
  const { store } = server
  // An unknown category, a missing examination and one that belongs to another user all give
  // undefined, so callers answer them with the same refusal.
  const requestedFee = (c: Call) => {
    const account = requireTrainingUser(c)
    const fee = fees[c.query('payCategory')]
    const examine = store.find('examine', 'examineId', c.query('examineId'))
    return fee && examine && examine.userId === account.userId ? { fee, examine } : undefined
  }
  const ordersOf = (examine: Rec, c: Call) =>
    store
      .rows('payOrder')
      .filter((o) => o.examineId === examine.examineId && o.payCategory === c.query('payCategory') && !o.paid)

  server.on('POST', '/api/payment/examineCostQr', async (c) => {
    const found = requestedFee(c)
    if (!found) return apiRefusal('考试不存在')
    const { fee, examine } = found
    if (String(examine[fee.paid]) === '1') return apiRefusal('该费用已缴纳')
    // Both amounts are compared as numbers, so 120.00 equals 120. The order later takes its amount
    // from the examination, not from the request.
    if (Number(c.query('payFee')) !== Number(examine[fee.charge])) return apiRefusal('缴费金额不正确')
    const open = ordersOf(examine, c)
    if (open.length && c.query('SkipDDZF') !== '1') return apiRefusal('订单已生成，等待用户支付')
    // With `SkipDDZF` set to 1, the open orders are removed before a new one is added. This keeps
    // one open order per fee, and an earlier QR code then leads to a 404.
    for (const order of open) store.drop('payOrder', 'id', order.id)
    const id = createId('order')
    store.rows('payOrder').push({
      id,
      examineId: examine.examineId,
      payCategory: c.query('payCategory'),
      amount: Number(examine[fee.charge]),
      title: examine.examplanName,
    })
    const png = await toBuffer(`${c.origin}/stand-in/pay/${id}`, { width: 480, margin: 2 })
    return apiResult(png.toString('base64'))
  })

  server.on('POST', '/api/payment/examineCostQuery', (c) => {
    const found = requestedFee(c)
    if (!found) return apiRefusal('考试不存在')
    return apiResult({ OrgResCode: String(found.examine[found.fee.paid]) === '1' ? 'QB' : 'WZF' })
  })

  /** Simulates the payment service: a call of this URL marks the order as paid. */
  server.on('POST', '/stand-in/pay/:id', (c) => {
    const order = store.find('payOrder', 'id', c.param.id)
    const examine = order && store.find('examine', 'examineId', order.examineId)
    if (!examine) return { status: 404, raw: '订单不存在' }
    order.paid = true
    examine[fees[order.payCategory].paid] = '1'
    // Payment of either fee moves an examination from status 4 to 5. An arrangement id that is
    // already set is kept.
    if (String(examine.auditstatus) === '4') {
      examine.auditstatus = 5
      examine.llExamArrangeid ||= createId('arrange')
    }
    // Status 303 makes the browser load the same address again with GET.
    return { status: 303, headers: { location: `/stand-in/pay/${order.id}` }, raw: '' }
  })
}

export default payment
