import type { PermissionRequest } from "../../../../shared/interactions/interaction-requests.ts";
import { asRecord, parseJson, str } from "../../../../shared/text/json-values.ts";
import { text } from "../../../language.ts";
import { BROWSER_VERBS } from "../timeline/steps/browser-verbs.ts";

/** The agent's intended action on a page, as the parts of a sentence. */
interface BrowserWish {
  does: string;
  /** The element's name on the page, or another object of the action. */
  what?: string;
  /** The text to write or the option to choose. */
  given?: string;
}

/** Undefined when the plain arguments say enough. */
export function browserWish({ description, element: what }: PermissionRequest): BrowserWish | undefined {
  const { action, key, url, checked, text: written, values } = asRecord(parseJson(description)) ?? {};
  const given = action === "fill" ? str(written) : [values ?? []].flat().map(str).join("\n");
  if (action === "press_key") return { does: text("Apertar", "Press"), what: str(key) };
  if (action === "open_tab" || action === "navigate") return { does: text("Abrir", "Open"), what: str(url) };
  if (what === undefined) {
    const does = BROWSER_VERBS.get(action)?.to();
    return does ? { does: does.charAt(0).toUpperCase() + does.slice(1), given } : undefined;
  }
  switch (action) {
    case "click":
      return { does: text("Clicar em", "Click"), what };
    case "fill":
      if (given === "") return { does: text("Esvaziar", "Clear"), what };
      return { does: text("Escrever em", "Write into"), what, given };
    case "select_option":
      return { does: text("Escolher em", "Choose in"), what, given };
    case "set_checked":
      return { does: checked ? text("Marcar", "Tick") : text("Desmarcar", "Untick"), what };
    default:
      return undefined;
  }
}
