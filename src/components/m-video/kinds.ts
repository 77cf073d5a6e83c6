/* What a file is, by its name. */
const PICTURES = ['png', 'jpg', 'jpeg', 'gif', 'bmp']
const FILMS = ['mp4', 'mov', '3gp', 'webm', 'm4v']
const SOUNDS = ['m4a', 'mp3', 'aac', 'wav', 'amr', 'ogg']

export const extensionOf = (name: string): string => name.slice(name.lastIndexOf('.') + 1).toLowerCase()

/** 'play': a video or a recording; 'document': something another app opens. */
export function fileKindOf(ext: string): 'picture' | 'play' | 'document' {
  const e = ext.toLowerCase()
  if (PICTURES.includes(e)) return 'picture'
  return FILMS.includes(e) || SOUNDS.includes(e) ? 'play' : 'document'
}

/** Characters that reverse the direction hide where a name ends: an .exe can look like a .pdf. */
export const drawnName = (name = ''): string => name.replace(/\p{Bidi_Control}/gu, '')
