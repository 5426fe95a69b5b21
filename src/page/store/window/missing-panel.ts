import { panelsOf, type Workbench } from "../workbench.ts";
import { tellWhile } from "./tell-while.ts";

/** Shows why a panel can't be opened, until it can. */
export function tellPanelIsMissing(workbench: Workbench, panel: string, text: string): void {
  tellWhile(workbench, text, () => panelsOf(workbench).every(({ id }) => id !== panel));
}
