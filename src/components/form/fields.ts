import type { InjectionKey, Ref } from 'vue'
import type { Option } from '@/core/options'
import type { RowProps } from './FormRow.vue'
import type { Keyboard, TextKind } from './TextRow.vue'

/** Describes one form row as data: its label, its field in the record, and the control for the input. */
export type Field = RowProps & {
  field: string
  /**
   * Returns a warning about the typed value, or `undefined`. The form shows the warning when the user leaves the field.
   * The value stays as typed.
   */
  warnAbout?: (value: unknown) => string | undefined
} & (
    | { kind: TextKind; unit?: string; maxlength?: number; keyboard?: Keyboard }
    | { kind: 'shown' }
    /** Choice of one option. The record contains its code. */
    | { kind: 'pick'; options: Option[]; text?: string; always?: boolean }
    /** Choice of several options. The record contains their codes, joined by ",". */
    | { kind: 'many'; options: Option[] }
    | { kind: 'radio'; options: Option[] }
    | { kind: 'date'; stamp?: 'day' | 'now' | 'minute'; typed?: boolean; from?: unknown; always?: boolean }
  )

/** Warnings about the values in a form, as a map from field name to message. The form shows them before it submits. */
export const INPUT_WARNINGS_INJECTION_KEY: InjectionKey<Map<string, string>> = Symbol('doubts')

/**
 * What the user has to correct before the form can be saved, as a map from field name to message. The rows show it after
 * a save was stopped.
 */
export const FIELD_PROBLEMS_INJECTION_KEY: InjectionKey<Readonly<Ref<Map<string, string>>>> = Symbol('field problems')
