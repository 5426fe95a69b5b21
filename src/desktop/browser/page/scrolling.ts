import type { PageDocument } from "./surrounding.ts";

declare const document: PageDocument;

/** Runs in a page: waits until scrolling has ended, since a click before would miss its target. */
export async function untilScrolled(): Promise<void> {
  const LIMIT_MS = 500;
  const LOOK_EVERY_MS = 20;
  const STILL_FOR = 6;
  const end = performance.now() + LIMIT_MS;
  let still = 0;
  const onScroll = () => {
    still = 0;
  };
  document.addEventListener("scroll", onScroll, true);
  while (++still <= STILL_FOR && performance.now() < end) {
    await new Promise((done) => setTimeout(done, LOOK_EVERY_MS));
  }
  document.removeEventListener("scroll", onScroll, true);
}
