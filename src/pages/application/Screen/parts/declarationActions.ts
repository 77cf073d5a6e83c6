/* Actions that the declaration form provides to its rows. */
import { inject, type InjectionKey } from 'vue'

export interface DeclarationActions {
  pickPoint(): void
  openCodePage(): void
}
export const DECLARATION_ACTIONS: InjectionKey<DeclarationActions> = Symbol('declaration')
export const useDeclarationActions = () => inject(DECLARATION_ACTIONS)!
