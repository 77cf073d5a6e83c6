import { systemConfig } from '@/static/config/systemConfig'

type Level = 'log' | 'info' | 'warn' | 'error'

let dev: boolean | undefined
/**
 * Whether the app runs in development mode. The first settings that the app loads decide this. Settings that it loads
 * later change nothing.
 */
export function isDev(): boolean {
  if (systemConfig.mode) dev ??= systemConfig.mode === 'dev'
  return dev ?? false
}

/** Writes to the console in development mode only. */
export function print(level: Level, line: number, value: unknown): void {
  if (isDev()) console[level](`[common/script/util:${line}]`, value)
}
export const printError = (value: unknown): void => print('error', 38, value)
