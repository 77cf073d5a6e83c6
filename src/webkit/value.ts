/*
 * Events that a component of the web pages emits when its value changes. Pages listen to `input`, or use
 * `v-model:value`.
 */
export interface ValueEvents<T> {
  input: [value: T]
  'update:value': [value: T]
}

export function createEmitter<T>(emit: { (event: 'input', value: T): void; (event: 'update:value', value: T): void }) {
  return (value: T) => {
    emit('input', value)
    emit('update:value', value)
  }
}
