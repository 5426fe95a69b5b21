import type { RefObject } from "preact";
import { useEffect } from "preact/hooks";

/** Scrolls the list to its current row as soon as another one is current. */
export function useCurrentInSight(list: RefObject<HTMLElement | null>, current: unknown): void {
  useEffect(() => {
    list.current?.querySelector("[aria-current]")?.scrollIntoView({ block: "nearest" });
  }, [list, current]);
}
