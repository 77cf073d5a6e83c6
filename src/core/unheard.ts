/** Said after a save that got no answer: nobody has refused it, and it may have arrived. */
export const NOBODY_KNOWS = '没有收到服务器的答复，不确定是否成功。请稍后重试，不会重复提交。'
