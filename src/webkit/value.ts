/*
 * Components of the web pages report their value with the event `input`, and with `update:value` for `v-model:value`.
 */
export interface ValueEvents<T> {
  input: [value: T]
  'update:value': [value: T]
}

export function valueEmitter<T>(emit: { (event: 'input', value: T): void; (event: 'update:value', value: T): void }) {
  return (value: T) => {
    emit('input', value)
    emit('update:value', value)
  }
}
