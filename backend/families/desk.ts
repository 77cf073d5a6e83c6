/* Web page for trying out the app without the training office. On this page the user does the work of the office: they
   approve sign-ups, mark orders as paid, and move all trainings and examinations to their own position. */
import type { Rec } from '../store'
import { createTrainingLookups } from '../trainingData'
import type { Answer, Family } from '../types'

const escape = (text: unknown) => String(text ?? '').replace(/[<>&"]/g, (c) => `&#${c.charCodeAt(0)};`)

const html = (title: string, body: string): Answer => ({
  headers: { 'content-type': 'text/html; charset=utf-8', 'cache-control': 'no-store' },
  raw: `<!doctype html><html lang="zh"><meta name="viewport" content="width=device-width"><title>${title}</title>
<style>body{font:16px/1.6 system-ui,sans-serif;max-width:640px;margin:24px auto;padding:0 16px;color:#1b2431}
button{font:inherit;padding:8px 14px;margin:4px 4px 4px 0;border:1px solid #0078ff;border-radius:8px;background:#fff;color:#005fd0}
form{display:inline}li{margin:0 0 14px}ul{padding:0;list-style:none}small{color:#566174}</style><h1>${title}</h1>${body}</html>`,
})
const button = (action: string, text: string) =>
  `<form method="post" action="${escape(action)}"><button>${escape(text)}</button></form>`
const list = (rows: string[]) => (rows.length ? `<ul>${rows.map((r) => `<li>${r}</li>`).join('')}</ul>` : '<p>暂无</p>')
const back: Answer = { status: 303, headers: { location: '/stand-in' }, raw: '' }

const states = ['待审核', '审核不通过', '待缴费', '培训中', '已达标']

const desk: Family = (server) => {
  const { store } = server
  const { rows, classOf } = createTrainingLookups(store)
  const order = (o: Rec) =>
    `${escape(o.title)} <b>￥${o.amount}</b> ${o.paid ? '已支付' : button(`/stand-in/pay/${o.id}`, '支付')}`

  server.on('GET', '/stand-in/pay/:id', (c) => {
    const found = store.find('payOrder', 'id', c.param.id)
    return found ? html('考试缴费', `<p>${order(found)}</p>`) : html('考试缴费', '<p>订单已失效，请刷新二维码</p>')
  })

  server.on('GET', '/stand-in', () =>
    html(
      '演示后台',
      `<h2>缴费订单</h2>${list(rows('payOrder').map(order))}
<h2>培训报名</h2>${list(
        rows('trainSignup').map((s) => {
          const who = server.accounts.find((a) => a.userId === s.userId)?.name
          const moves = states
            .map((name, n) => (n === Number(s.status) ? '' : button(`/stand-in/signup/${s.trainSignupId}/${n}`, name)))
            .join('')
          return `${escape(classOf(s).trainTypeName)} <small>${escape(who)} ${states[s.status]}</small><br>${moves}`
        }),
      )}
<h2>培训地点</h2><p>签到须在培训地点4公里以内。</p><button id="here">把培训地点设为我的位置</button>
<script>here.onclick=()=>navigator.geolocation.getCurrentPosition(
async({coords:p})=>{await fetch('/stand-in/site',{method:'POST',body:JSON.stringify({longitude:p.longitude,latitude:p.latitude})});here.textContent='已设置'},
()=>{here.textContent='未能获取位置'})</script>`,
    ),
  )
  server.on('POST', '/stand-in/signup/:id/:status', (c) => {
    const signup = store.find('trainSignup', 'trainSignupId', c.param.id)
    if (signup && states[Number(c.param.status)]) signup.status = Number(c.param.status)
    return back
  })
  server.on('POST', '/stand-in/site', (c) => {
    const { longitude, latitude } = c.body
    if (!Number.isFinite(longitude) || !Number.isFinite(latitude)) return { status: 400, json: {} }
    for (const table of ['course', 'theoryClass', 'arrangeexaminer'])
      for (const row of rows(table)) Object.assign(row, { longitude, latitude })
    return { json: {} }
  })
}

export default desk
