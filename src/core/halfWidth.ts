/** Converts full-width characters, which a Chinese keyboard can type, to ASCII characters: １２．５ becomes 12.5. */
export const toHalfWidth = (text: string): string =>
  text.replace(/[！-～]/g, (character) => String.fromCharCode(character.charCodeAt(0) - 0xfee0))
