/** Returns an event handler that adds a copy of its arguments to `window.heard`. */
export const createLogger =
  (name: string) =>
  (...args: unknown[]) =>
    void (window as unknown as { heard: unknown[] }).heard.push([name, ...JSON.parse(JSON.stringify(args))])
