/* Warns the user about the value of one form row, such as a text in place of a number. The form saves the value as it
   was typed. A toast shows the warning when the user leaves the row. The form shows it again before it submits, unless
   the user has done something else since. */
import { inject, onBeforeUnmount, watch } from 'vue'
import { usePage } from '@/platform/pages'
import type { Row } from '@/platform/types'
import { INPUT_WARNINGS_INJECTION_KEY, type Field } from './fields'

/** Delay until the next tap removes a warning. It ignores the second tap of a double tap. */
const NEXT_TAP_DELAY_MS = 500

/** `row`: the props of the row. Call the returned functions at these events of the row. */
export function useInputWarning(row: { readonly field: Field; readonly record: Row }) {
  const { warnAbout, kind } = row.field
  const page = warnAbout && usePage()
  // Warnings about date fields are not shown before the form submits.
  const formWarnings = warnAbout && kind !== 'date' ? inject(INPUT_WARNINGS_INJECTION_KEY, undefined) : undefined
  const currentWarning = () => row.field.warnAbout?.(row.record[row.field.field])
  /** Whether the user typed since the field got the focus. */
  let hasTyped = false

  // ---- the warning in the form
  let listenTimer: ReturnType<typeof setTimeout> | undefined
  function removeAtNextTap() {
    listenTimer = setTimeout(() => addEventListener('pointerdown', onNextTap, true), NEXT_TAP_DELAY_MS)
  }
  function cancelRemoval() {
    clearTimeout(listenTimer)
    removeEventListener('pointerdown', onNextTap, true)
  }
  function remove() {
    cancelRemoval()
    formWarnings?.delete(row.field.field)
  }
  function onNextTap({ target }: Event) {
    // Keep the warning after a tap in a dialog. The dialog belongs to an action that the user has already started, such
    // as submitting the form, and this action may still have to show the warning.
    if (!(target as Element).closest('[role=alertdialog]')) remove()
  }
  onBeforeUnmount(remove)
  // Watch the record, not the input: a restored draft can also contain a doubtful value.
  if (formWarnings)
    watch(
      () => row.record[row.field.field],
      () => {
        const warning = currentWarning()
        if (warning) formWarnings.set(row.field.field, warning)
        else remove()
      },
    )

  return {
    onTyped() {
      hasTyped = true
      cancelRemoval()
    },
    onFocusOut({ relatedTarget: next }: FocusEvent) {
      const warning = hasTyped && currentWarning()
      if (warning) page?.toast(warning, { at: 'bottom' })
      hasTyped = false
      cancelRemoval()
      // Keep the warning if the user has tapped a button: the button may submit the form, which first shows the warning.
      // On an iPhone a tapped button gets no focus, so `next` is empty. Then the next tap removes the warning.
      if (!next) removeAtNextTap()
      else if (!(next instanceof HTMLButtonElement)) remove()
    },
  }
}
