/** The fields of a duty log that are chosen from a list. Each list returns its choice under the field's name. */
export const CHOICE_FIELDS = ['DUTYNAME', 'PERSONJJ', 'PERSONJB', 'RBJS_text']
