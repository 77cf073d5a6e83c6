/** Said after a save that got no answer: nobody has refused it, and it may have arrived. */
export const NOBODY_KNOWS = '没有收到服务器的答复，不确定是否成功。请稍后重试，不会重复提交。'
/** An earlier one has arrived unheard, and there can be no other. `first`: what its person calls it. */
export const firstStands = (first: string): string => `您上次提交的${first}已经送达，不能再改`
