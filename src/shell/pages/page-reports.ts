declare const console: Record<string, unknown>;
declare const Event: { prototype: { preventDefault(): void } };
declare const addEventListener: (name: string, listener: (event: object) => void, capture: boolean) => void;

/**
 * Runs in every page, among its own scripts. The browser passes on all that a page logs and all its errors, whether or
 * not anybody reads them, and a page that does so in a loop would leave the windows no time. So only some get that far
 * each second. What is used here is taken before the page can replace it.
 */
export function limitReports(): void {
  const most = 200;
  const { apply } = Reflect;
  const { now } = Date;
  const { preventDefault } = Event.prototype;
  const limit = () => {
    let since = 0;
    let reports = 0;
    return () => {
      const time = now();
      if (Math.abs(time - since) > 1000) {
        since = time;
        reports = 0;
      }
      reports += 1;
      return reports > most;
    };
  };
  // Apart, since whoever looks for an error needs it most of all where a page logs much.
  const [areTooManyErrors, isTooMuch] = [limit(), limit()];
  // It would answer a console without limits.
  delete console.context;
  const silent = ["createTask", "time", "timeStamp"];
  for (const [name, method] of Object.entries(console)) {
    if (typeof method !== "function" || silent.includes(name)) continue;
    const isLeftOut = name === "error" ? areTooManyErrors : isTooMuch;
    console[name] = new Proxy(method, {
      // @ts-expect-error Without it, the page could add functions that are given the method itself.
      __proto__: null,
      apply: (...call) => (isLeftOut() ? undefined : apply(...call)),
    });
  }
  for (const name of ["error", "unhandledrejection"]) {
    addEventListener(name, (event) => areTooManyErrors() && apply(preventDefault, event, []), true);
  }
}
