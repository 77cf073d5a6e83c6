/** Message for a save that got no response: the app doesn't know whether the server has saved the record. */
export const NO_RESPONSE_TEXT = '没有收到服务器的答复，不确定是否成功。请稍后重试，不会重复提交。'
/**
 * Message for a change that the app doesn't send, because the server has already saved the record from an earlier,
 * unconfirmed save. `first` describes that record.
 */
export const alreadySavedText = (first: string): string => `您上次提交的${first}已经送达，不能再改`
