import { handIn, handInRecord, refusedOnes, type HandedIn } from '@/common/hazard/handIn'
import type { PatrolHost } from '@/core/review'
import { usePage } from '@/platform/pages'
import { failureText } from '@/record/form/formPage'

const told = (outcome: HandedIn): string => {
  if (outcome.ok) return `提交成功！${outcome.left ?? ''}`
  return outcome.alone ? outcome.message : failureText(outcome, { failed: '提交失败！', failedAlways: true })
}

/** For a page around a web page that lists patrols: hands them in for it, and asks about declarations that were refused. */
export function usePatrolList(): PatrolHost {
  const page = usePage()
  page.onLoad(async () => {
    for (const { record, declaration, name = '', refused } of await refusedOnes()) {
      const text = `“${name}”的申请表没有送审成功：${refused || '服务器没有说明原因'}。是否重新送审？`
      const answer = await page.dialog({ title: '提示', text, ok: '重新送审', cancel: '以后再说' })
      if (answer === 'dismissed') return
      if (answer === 'ok') page.toast(told(await handIn(record, declaration)))
    }
  })
  return {
    async handIn(record) {
      const outcome = await handInRecord(record)
      return { ok: outcome.ok, text: told(outcome) }
    },
  }
}
