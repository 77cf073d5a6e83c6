import { ref, shallowRef, type Ref } from 'vue'

export interface Loaded<T> {
  record: Ref<T | undefined>
  /** 'ready' also while nothing was asked for. */
  state: Ref<'loading' | 'ready' | 'failed'>
  load(): Promise<void>
}

/** One record of a page. A reload keeps the old one on screen; a late reply to an earlier load is dropped. */
export function useRecord<T>(read: () => Promise<T | undefined> | undefined): Loaded<T> {
  const record = shallowRef<T>()
  const state = ref<'loading' | 'ready' | 'failed'>('ready')
  let turn = 0
  return {
    record,
    state,
    async load() {
      const mine = ++turn
      const reply = read()
      if (!reply) return
      if (!record.value) state.value = 'loading'
      const got = await reply
      if (mine !== turn) return
      if (got) record.value = got
      state.value = record.value ? 'ready' : 'failed'
    },
  }
}
