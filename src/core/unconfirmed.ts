const OUTCOME_UNKNOWN = '没有收到服务器的答复，不确定是否成功。'
/** Message for a save that got no response: the app doesn't know whether the server has saved the record. */
export const NO_RESPONSE_TEXT = `${OUTCOME_UNKNOWN}请稍后重试，不会重复提交。`
/**
 * Message for a save that got no response on a full phone. The phone could not store the request, so a retry may save the
 * record twice.
 */
export const UNSTORED_REQUEST_TEXT = `${OUTCOME_UNKNOWN}重新提交前，请先查看是否已经成功。`
/**
 * Message for a change that the app doesn't send, because the server has already saved the record from an earlier,
 * unconfirmed save. `first` describes that record.
 */
export const alreadySavedText = (first: string): string => `您上次提交的${first}已经送达，不能再改`
