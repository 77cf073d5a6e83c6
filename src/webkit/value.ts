/*
 * Events with which the components of the web pages report a new value. Pages listen to `input` or use `v-model:value`.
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
