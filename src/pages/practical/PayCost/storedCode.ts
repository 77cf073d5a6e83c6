/* Stores the last payment code on the phone. It is shown if the next request fails, but only for the same fee. */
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
