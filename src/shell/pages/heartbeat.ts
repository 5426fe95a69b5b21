import type { Session } from "../engine/connection.ts";

const PING_EVERY = 10_000;

/**
 * Reports when a page doesn't answer a trivial command for `patience` milliseconds, and when it answers again. Returns
 * a function that stops this.
 */
export function watchResponse(
  session: Session,
  tell: (event: "unresponsive" | "responsive") => void,
  patience = PING_EVERY,
): () => void {
  let waiting = false;
  let waited = 0;
  let told = false;
  let stopped = false;
  // While the engine's own question stands over a page, the page answers nothing.
  let isAsking = false;
  const removers = [
    session.on("Page.javascriptDialogOpening", () => {
      isAsking = true;
    }),
    session.on("Page.javascriptDialogClosed", () => {
      isAsking = false;
    }),
  ];
  const ping = setInterval(async () => {
    if (waiting) {
      // Pings are counted, since a clock goes on while the computer sleeps.
      if (!isAsking) waited += PING_EVERY;
      if (!told && waited >= patience) {
        told = true;
        tell("unresponsive");
      }
      return;
    }
    waited = 0;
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
    for (const remove of removers) remove();
  };
}
