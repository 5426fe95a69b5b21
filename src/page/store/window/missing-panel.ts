import { effect } from "@preact/signals";
import { panelsOf, type Workbench } from "../workbench.ts";

/** Shows why a panel can't be opened, until it can. */
export function tellPanelIsMissing(workbench: Workbench, panel: string, text: string): void {
  const { notice } = workbench;
  notice.value = text;
  const stop = effect(() => {
    const isOffered = panelsOf(workbench).some(({ id }) => id === panel);
    if (notice.value === text && !isOffered) return;
    if (notice.value === text) notice.value = null;
    stop();
  });
}
