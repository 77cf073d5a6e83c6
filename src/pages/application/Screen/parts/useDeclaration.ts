/* Actions of the declaration form that its rows call. */
import { inject, type InjectionKey } from 'vue'

export interface Declaration {
  pickPoint(): void
  openCodePage(): void
}
export const DECLARATION: InjectionKey<Declaration> = Symbol('declaration')
export const useDeclaration = () => inject(DECLARATION)!
