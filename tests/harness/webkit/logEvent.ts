/** Returns a handler that adds its arguments to `window.heard`, as they are at that moment. */
export const logEvent =
  (name: string) =>
  (...args: unknown[]) =>
    void (window as unknown as { heard: unknown[] }).heard.push([name, ...JSON.parse(JSON.stringify(args))])
