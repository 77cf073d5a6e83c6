/* A component of the web pages tells its value as the event `input`; `v-model:value` hears it as well. */
export interface ValueEvents<T> {
  input: [value: T]
  'update:value': [value: T]
}

export function tellValue<T>(emit: { (event: 'input', value: T): void; (event: 'update:value', value: T): void }) {
  return (value: T) => {
    emit('input', value)
    emit('update:value', value)
  }
}
