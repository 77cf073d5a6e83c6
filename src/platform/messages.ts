import type { Messages } from './types'

export declare const messages: Messages
