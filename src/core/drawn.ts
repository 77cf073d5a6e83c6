/** What is changed now is on the screen. */
export const drawn = () => new Promise<void>((done) => requestAnimationFrame(() => setTimeout(done)))
