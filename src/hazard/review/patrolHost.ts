import {
  submitPatrol,
  submitPatrolByKey,
  findRefusedDeclarations,
  type SubmitResult,
} from '@/common/hazard/submitPatrol'
import type { PatrolHostFunctions } from '@/core/review'
import { usePage } from '@/platform/pages'
import { failureText } from '@/record/form/outcomeMessages'
import { UPLOADS_UNKNOWN_MESSAGE, whyNotSubmittable } from './unsavedPatrolInput'

const textOf = (outcome: SubmitResult): string => {
  if (outcome.ok) return `提交成功！${outcome.todo ?? ''}`
  return outcome.withoutPrefix ? outcome.message : failureText(outcome, { failed: '提交失败！', failedAlways: true })
}

/**
 * Returns the functions that a host page offers to the list of patrols in its frame. When the host page opens, also
 * asks the user what to do with declarations that the server has refused.
 */
export function usePatrolListHost(): PatrolHostFunctions {
  const page = usePage()
  page.onLoad(async () => {
    for (const { record, declaration, name = '', refused, patrol, declared } of await findRefusedDeclarations()) {
      const obstacle = patrol && (await whyNotSubmittable(patrol, declared))
      // Ask when the page opens again: the user can neither correct nor submit the patrol now.
      if (obstacle === UPLOADS_UNKNOWN_MESSAGE) continue
      const reason = `“${name}”的申请表没有送审成功：${refused || '服务器没有说明原因'}。`
      // The phone still has unsaved input for this patrol. Offer to open the patrol here, because the list shows its
      // task as done and read-only.
      if (obstacle) {
        const text = `${reason}手机上还有没有保存的修改，保存后再提交。`
        const answer = await page.dialog({ title: '提示', text, ok: '继续填写', cancel: '以后再说' })
        if (answer === 'cancel') continue
        if (answer !== 'ok') return
        const { TASKGUID: GUID, GUID: XCRECORDGUID, DECLAREGUID, ISYHDCHANGE } = patrol
        const { UNIFIEDCODE, DISASTERTYPE: ZHLX } = declared ?? {}
        const point = { UNIFIEDCODE, ZHLX, DISASTERUNITNAME: name }
        const query = { type: 'edit', GUID, XCRECORDGUID, DECLAREGUID, ISYHDCHANGE, ...point }
        return void page.push('pages/application/Screen/tabForm/tabForm', query)
      }
      const answer = await page.dialog({
        title: '提示',
        text: `${reason}是否重新送审？`,
        ok: '重新送审',
        cancel: '以后再说',
      })
      if (answer === 'dismissed') return
      if (answer === 'ok')
        page.toast(textOf(await submitPatrol(record, declaration).finally(page.loading('提交中...'))))
    }
  })
  return {
    async submitPatrol(recordKey) {
      const outcome = await submitPatrolByKey(recordKey, whyNotSubmittable).finally(page.loading('提交中...'))
      return { ok: outcome.ok, text: textOf(outcome) }
    },
  }
}
