/** Message after a save without a response: it was not refused, and may have arrived. */
export const NO_RESPONSE_TEXT = '没有收到服务器的答复，不确定是否成功。请稍后重试，不会重复提交。'
/**
 * Message when an earlier save without a response has arrived after all and can't be changed. `first` names the record.
 */
export const alreadySavedText = (first: string): string => `您上次提交的${first}已经送达，不能再改`
