import type { BrowserObservation } from "../../../host/tools/browser.ts";
import type { BrowserAction } from "../../../host/tools/browser-action.ts";
import { cutUtf8 } from "../../../shared/text/cut-text.ts";
import { boundedUtf8Size } from "../../../shared/text/utf8-size.ts";
import type { Size } from "../../../shell/contract.ts";
import type { ConsoleEntry, PageDialog } from "./protocol-link.ts";
import type { TabReading } from "./tab-reading.ts";

const MAX_URL_BYTES = 2048;
const MAX_TITLE_BYTES = 512;
const MAX_TEXT_BYTES = 24_000;
const MAX_ROLE_BYTES = 64;
const MAX_NAME_BYTES = 128;
const MAX_OBSERVATION_BYTES = 96_000;
const MAX_ENTRIES = 16;
const MAX_ENTRY_BYTES = 1000;

export interface PageObservation extends BrowserObservation {
  viewport: Size;
}

interface ObservedPage {
  url: string;
  title: string;
  revision: number;
  reading: TabReading;
}

/** The description of a page for the agent. If there are too many elements, the last ones are left out. */
export function observation(action: BrowserAction, page: ObservedPage): PageObservation {
  const { reading } = page;
  const tabId = "tabId" in action ? action.tabId : undefined;
  const elements = reading.elements.map((element) => ({
    ...element,
    role: cutBytes(element.role, MAX_ROLE_BYTES),
    name: cutBytes(element.name, MAX_NAME_BYTES),
  }));
  const told = {
    sessionId: action.sessionId,
    ...(tabId !== undefined && { tabId }),
    url: cutBytes(page.url, MAX_URL_BYTES),
    title: cutBytes(page.title, MAX_TITLE_BYTES),
    revision: page.revision,
    text: cutBytes(reading.text, MAX_TEXT_BYTES),
    elements,
    viewport: reading.root.page.viewport,
  };
  let size = Buffer.byteLength(JSON.stringify(told));
  while (size > MAX_OBSERVATION_BYTES && elements.length > 0) {
    // One more for the comma.
    size -= Buffer.byteLength(JSON.stringify(elements.pop())) + 1;
  }
  return told;
}

/** A click that opened a dialog without an answer would otherwise seem to have done nothing. */
export const toldDialogs = (dialogs: readonly PageDialog[]): { dialogs?: PageDialog[] } =>
  dialogs.length > 0
    ? { dialogs: dialogs.map((dialog) => ({ ...dialog, text: cutBytes(dialog.text, MAX_ENTRY_BYTES) })) }
    : {};

export const toldConsole = (entries: readonly ConsoleEntry[]): ConsoleEntry[] =>
  entries.slice(-MAX_ENTRIES).map(({ level, text, timestamp }) => ({
    level: cutBytes(level, MAX_ROLE_BYTES),
    text: cutBytes(text, MAX_ENTRY_BYTES),
    timestamp,
  }));

/** The beginning of the text in whole characters. */
export function cutBytes(text: string, maximum: number): string {
  return boundedUtf8Size(text, maximum) === null ? cutUtf8(text, maximum - 3) : text;
}
