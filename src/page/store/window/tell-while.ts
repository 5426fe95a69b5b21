import { effect } from "@preact/signals";
import type { Workbench } from "../workbench.ts";

/** Shows a text at the side as long as it holds. */
export function tellWhile({ notice }: Pick<Workbench, "notice">, text: string, holds: () => boolean): void {
  notice.value = text;
  const stop = effect(() => {
    if (notice.value === text && holds()) return;
    if (notice.value === text) notice.value = null;
    stop();
  });
}
