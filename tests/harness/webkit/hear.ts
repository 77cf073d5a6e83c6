/** Notes what a component told, as it was at that moment. */
export const hear =
  (name: string) =>
  (...told: unknown[]) =>
    void (window as unknown as { heard: unknown[] }).heard.push([name, ...JSON.parse(JSON.stringify(told))])
