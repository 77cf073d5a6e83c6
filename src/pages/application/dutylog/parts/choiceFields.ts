/**
 * The fields of a duty log for which the user chooses from a list. The page with the list stores the choice in
 * `storage`, under the name of the field.
 */
export const CHOICE_FIELDS = ['DUTYNAME', 'PERSONJJ', 'PERSONJB', 'RBJS_text']
