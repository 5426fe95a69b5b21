import type { Bus } from "./bus.ts";

const LOOK_EVERY = 10_000;
const MISSED = 30_000;

/** Reports when the machine goes to sleep and when it wakes up. */
export async function watchPower(
  system: Promise<Bus | undefined>,
  tell: (event: "suspend" | "resume") => void,
): Promise<void> {
  const match = { interface: "org.freedesktop.login1.Manager", member: "PrepareForSleep" };
  try {
    const bus = await system;
    if (!bus) throw new Error("There is no system bus.");
    await bus.onSignal(match, ([sleeping]) => tell(sleeping ? "suspend" : "resume"));
  } catch {
    watchClock(tell);
  }
}

/** Detects a sleep by a jump of the clock, so both events are sent afterwards. */
export function watchClock(tell: (event: "suspend" | "resume") => void, now = Date.now): NodeJS.Timeout {
  let last = now();
  const timer = setInterval(() => {
    const slept = now() - last > MISSED;
    last = now();
    if (!slept) return;
    tell("suspend");
    tell("resume");
  }, LOOK_EVERY);
  return timer.unref();
}
