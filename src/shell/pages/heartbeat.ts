import type { Session } from "../engine/connection.ts";

const PING_EVERY = 10_000;

/**
 * Reports when a page doesn't answer a trivial command, and when it answers again. Returns a function that stops
 * this.
 */
export function watchResponse(
  session: Session,
  tell: (event: "unresponsive" | "responsive") => void,
): () => void {
  let waiting = false;
  let told = false;
  let stopped = false;
  const ping = setInterval(async () => {
    if (waiting) {
      if (!told) tell("unresponsive");
      told = true;
      return;
    }
    waiting = true;
    // Fails when the document or the whole page ends, which says nothing about the next one.
    const answered = await session.send("Runtime.evaluate", { expression: "1" }).catch(() => false);
    waiting = false;
    if (!answered || stopped) return;
    if (told) tell("responsive");
    told = false;
  }, PING_EVERY);
  ping.unref();
  return () => {
    stopped = true;
    clearInterval(ping);
  };
}
