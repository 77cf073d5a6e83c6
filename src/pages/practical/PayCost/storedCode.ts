/*
 * Stores the last payment code on the phone. If the server refuses to create a new code for the same fee, the page
 * shows the stored code.
 */
import { storage } from '@/platform/storage'

interface Fee {
  examineId: string
  payCategory: string
  payFee: string
}

const IMAGE = 'EWIMG'
const FEE = 'EWIMGfee'
const nameOf = (fee: Fee) => JSON.stringify([fee.examineId, fee.payCategory, fee.payFee])

export function storeCode(fee: Fee, png: string): void {
  storage.set(IMAGE, png)
  storage.set(FEE, nameOf(fee))
}

export const storedCode = (fee: Fee): string => (storage.get(FEE) === nameOf(fee) ? storage.get<string>(IMAGE) : '')

export const deleteStoredCode = (): void => [IMAGE, FEE].forEach((key) => storage.remove(key))
