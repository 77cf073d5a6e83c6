/** Where a log looks for what was chosen in a list. */
export const PLACES = ['DUTYNAME', 'PERSONJJ', 'PERSONJB', 'RBJS_text']
