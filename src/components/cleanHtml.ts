import createPurifier from 'dompurify'

// A separate instance of the purifier: the hook below must not affect other code that uses the library.
const purifier = createPurifier(window)
purifier.addHook('afterSanitizeAttributes', (node) => {
  if (node.tagName !== 'A') return
  // A link opens in a new window: the linked page must not replace the app.
  node.setAttribute('target', '_blank')
  node.setAttribute('rel', 'noopener noreferrer')
})

/**
 * Makes HTML from a server safe to show: keeps formatting, pictures, web links and telephone links; removes scripts,
 * event handlers, frames, forms and links with other schemes.
 */
export const cleanHtml = (html: string): string =>
  purifier.sanitize(html, {
    USE_PROFILES: { html: true },
    FORBID_TAGS: ['style', 'form', 'input', 'button', 'select', 'textarea', 'dialog'],
    FORBID_ATTR: ['id', 'name', 'class'],
    ALLOWED_URI_REGEXP: /^(?:https?:|tel:|(?![a-z][a-z\d+.-]*:))/i,
  })
