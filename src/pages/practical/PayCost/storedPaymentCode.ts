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

const IMAGE_KEY = 'EWIMG'
const FEE_KEY = 'EWIMGfee'
const feeIdOf = (fee: Fee) => JSON.stringify([fee.examineId, fee.payCategory, fee.payFee])

export function storePaymentCode(fee: Fee, png: string): void {
  storage.set(IMAGE_KEY, png)
  storage.set(FEE_KEY, feeIdOf(fee))
}

export const readStoredPaymentCode = (fee: Fee): string =>
  storage.get(FEE_KEY) === feeIdOf(fee) ? storage.get<string>(IMAGE_KEY) : ''

export const deleteStoredPaymentCode = (): void => [IMAGE_KEY, FEE_KEY].forEach((key) => storage.remove(key))
