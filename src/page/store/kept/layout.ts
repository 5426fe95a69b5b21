import { effect, type ReadonlySignal, type Signal, signal } from "@preact/signals";
import { STUCK } from "../../../shared/protocol/ipc-protocol.ts";
import { asArray, asNumber, asString } from "../../../shared/text/json-values.ts";
import { type KeptDrafts, keepDrafts } from "./kept-drafts.ts";
import { readRecord, type Store, write } from "./storage.ts";

export const SIDEBAR_WIDTH = { least: 200, usual: 256, most: 400 };
export const PANEL_WIDTH = { least: 360, usual: 500, mostOfWindow: 0.7 };
const RECORD = "workbench";
const SAVE_AFTER_MS = 300;

/** The arrangement of the window, and unsent texts. Data of the host is not stored here. */
export interface Layout extends KeptDrafts {
  /** Null for the width that fits the window. */
  readonly sidebarWidth: Signal<number | null>;
  readonly sidebarHidden: Signal<boolean>;
  readonly foldedProjects: Signal<readonly string[]>;
  /** The session in each pane; "" for one that does not exist yet. */
  readonly panes: Signal<readonly string[]>;
  readonly focusedPane: Signal<number>;
  /** The side panel's open tab. */
  readonly panel: Signal<string | null>;
  readonly panelWidth: Signal<number | null>;
  /** Why unsent texts can't be stored at the moment. */
  readonly keepingProblem: ReadonlySignal<string | null>;
  /** Stores pending changes at once. */
  save(): void;
}

/** `storage` is permanent, `windowStorage` lasts as long as the window. */
export function createLayout(storage: Store, windowStorage: Store): Layout {
  const stored = readRecord(storage, RECORD);
  // What was open may be the reason, and would stop the page again.
  if (storage?.getItem(STUCK)) {
    storage.removeItem(STUCK);
    delete stored.panes;
    delete stored.panel;
  }
  const drafts = keepDrafts(storage, windowStorage);
  const arrangement = {
    sidebarWidth: signal(asNumber(stored.sidebarWidth)),
    sidebarHidden: signal(stored.sidebarHidden === true),
    foldedProjects: signal(texts(stored.foldedProjects)),
    panes: signal(texts(stored.panes)),
    focusedPane: signal(asNumber(stored.focusedPane) ?? 0),
    panel: signal(asString(stored.panel)),
    panelWidth: signal(asNumber(stored.panelWidth)),
  };
  let timer: ReturnType<typeof setTimeout> | undefined;
  const save = () => {
    clearTimeout(timer);
    timer = undefined;
    const record = Object.entries(arrangement).map(([name, value]) => [name, value.peek()]);
    write(storage, RECORD, Object.fromEntries(record));
  };
  effect(() => {
    for (const value of Object.values(arrangement)) value.value;
    timer ??= setTimeout(save, SAVE_AFTER_MS);
  });
  return {
    ...drafts,
    ...arrangement,
    keepingProblem: storage?.problem ?? signal(null),
    save() {
      if (timer !== undefined) save();
      drafts.saveDrafts();
    },
  };
}

const texts = (value: unknown) => (asArray(value) ?? []).filter((entry) => typeof entry === "string");
