/* What the rows of a declaration ask of the form around them. */
import { inject, type InjectionKey } from 'vue'

export interface Declaration {
  pickPoint(): void
  openCodePage(): void
}
export const DECLARATION: InjectionKey<Declaration> = Symbol('declaration')
export const useDeclaration = () => inject(DECLARATION)!
