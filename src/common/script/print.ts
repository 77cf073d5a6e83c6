import { systemConfig } from '@/static/config/systemConfig'

type Level = 'log' | 'info' | 'warn' | 'error'

let dev: boolean | undefined
/** Settled by the first settings that arrive. */
export function isDev(): boolean {
  if (systemConfig.mode) dev ??= systemConfig.mode === 'dev'
  return dev ?? false
}

/** Written in a development build only. */
export function print(level: Level, line: number, value: unknown): void {
  if (isDev()) console[level](`[common/script/util:${line}]`, value)
}
export const printError = (value: unknown): void => print('error', 38, value)
