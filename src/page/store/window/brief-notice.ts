import type { Workbench } from "../workbench.ts";

const READ_MS = 6000;

/** Shows what the person need do nothing about: it disappears by itself. */
export function tellBriefly({ notice }: Pick<Workbench, "notice">, text: string): void {
  notice.value = text;
  setTimeout(() => {
    if (notice.peek() === text) notice.value = null;
  }, READ_MS);
}
