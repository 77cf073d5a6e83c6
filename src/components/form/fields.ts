import type { InjectionKey } from 'vue'
import type { Option } from '@/core/options'
import type { RowProps } from './FormRow.vue'
import type { Keyboard, TextKind } from './TextRow.vue'

/** A row of a form as data: what it is called, where the record keeps it, how it is filled in. */
export type Field = RowProps & {
  field: string
  /** Said when the person leaves what he has written; it stays as it is. */
  doubt?: (value: unknown) => string | undefined
} & (
    | { kind: TextKind; unit?: string; maxlength?: number; keyboard?: Keyboard }
    | { kind: 'shown' }
    /** One option; the record holds its code. */
    | { kind: 'pick'; options: Option[]; text?: string; always?: boolean }
    /** Several; codes joined by ",". */
    | { kind: 'many'; options: Option[] }
    | { kind: 'radio'; options: Option[] }
    | { kind: 'date'; stamp?: 'day' | 'now' | 'minute'; typed?: boolean; from?: unknown }
  )

/** What a form has to say of its fields before it sends them, by field. */
export const DOUBTS: InjectionKey<Map<string, string>> = Symbol('doubts')
