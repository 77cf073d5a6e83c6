import createPurifier from 'dompurify'

// An instance of our own: its rules hold for no other user of the library.
const purifier = createPurifier(window)
purifier.addHook('afterSanitizeAttributes', (node) => {
  if (node.tagName !== 'A') return
  // The app itself is never replaced by a linked page.
  node.setAttribute('target', '_blank')
  node.setAttribute('rel', 'noopener noreferrer')
})

/** Formatting, pictures and web links stay; scripts, handlers, frames, forms and other addresses go. */
export const cleanHtml = (html: string): string =>
  purifier.sanitize(html, {
    USE_PROFILES: { html: true },
    FORBID_TAGS: ['style', 'form', 'input', 'button', 'select', 'textarea', 'dialog'],
    FORBID_ATTR: ['id', 'name', 'class'],
    ALLOWED_URI_REGEXP: /^(?:https?:|tel:|(?![a-z][a-z\d+.-]*:))/i,
  })
