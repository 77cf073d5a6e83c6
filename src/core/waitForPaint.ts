/** Resolves after the browser has drawn the changes made so far. */
export const waitForPaint = () => new Promise<void>((done) => requestAnimationFrame(() => setTimeout(done)))
