/* Finds the type of a file by its extension, and makes file names safe to show. */
const PICTURES = ['png', 'jpg', 'jpeg', 'gif', 'bmp']
const VIDEOS = ['mp4', 'mov', '3gp', 'webm', 'm4v']
const AUDIO = ['m4a', 'mp3', 'aac', 'wav', 'amr', 'ogg']

export const extensionOf = (name: string): string => name.slice(name.lastIndexOf('.') + 1).toLowerCase()

/** 'play': a video or an audio file; 'document': any other file, which another app opens. */
export function fileKindOf(ext: string): 'picture' | 'play' | 'document' {
  const e = ext.toLowerCase()
  if (PICTURES.includes(e)) return 'picture'
  return VIDEOS.includes(e) || AUDIO.includes(e) ? 'play' : 'document'
}

/** Removes characters that reverse the text direction. Such a character can make an .exe file look like a .pdf file. */
export const safeDisplayName = (name = ''): string => name.replace(/\p{Bidi_Control}/gu, '')
