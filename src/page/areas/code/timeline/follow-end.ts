import type { Signal } from "@preact/signals";
import type { RefObject } from "preact";
import { useLayoutEffect } from "preact/hooks";

/** Within this distance a reader counts as being at the end. */
const AT_END = 40;

/** Keeps the end of a growing text in sight, but only while the reader is there. */
export function useFollowEnd(scroller: RefObject<HTMLElement | null>, follows: Signal<boolean>): void {
  useLayoutEffect(() => {
    const box = scroller.current;
    const content = box?.firstElementChild;
    if (!box || !content) return;
    let lastTop = box.scrollTop;
    const toEnd = () => {
      if (follows.peek()) box.scrollTop = box.scrollHeight;
    };
    const onScroll = () => {
      const distance = box.scrollHeight - box.scrollTop - box.clientHeight;
      // Going up by a hair already means: let me read.
      follows.value = distance < (box.scrollTop < lastTop ? 1 : AT_END);
      lastTop = box.scrollTop;
    };
    // Told before the frame is painted, so nothing jumps.
    const observer = new ResizeObserver(toEnd);
    observer.observe(content);
    observer.observe(box);
    box.addEventListener("scroll", onScroll, { passive: true });
    toEnd();
    return () => {
      observer.disconnect();
      box.removeEventListener("scroll", onScroll);
    };
  }, [scroller, follows]);
}
