import { effect, type Signal, signal } from "@preact/signals";
import type { AttachmentReference } from "../../shared/prompts/attachment-block.ts";
import { PERMISSION_MODES, type PermissionMode } from "../../shared/settings/settings.ts";
import { asArray, asNumber, asRecord, asString, str } from "../../shared/text/json-values.ts";
import { hasContent, NOTHING_WRITTEN, type SessionReference, type Writing } from "./session.ts";

export const SIDEBAR_WIDTH = { least: 200, usual: 256, most: 400 };
export const PANEL_WIDTH = { least: 360, usual: 500, mostOfWindow: 0.7 };
const RECORD = "workbench";
const MOST_DRAFTS = 60;
const SAVE_AFTER_MS = 300;

/** What the person left in the console of a session. */
export interface Draft extends Writing {
  /** Of a session that does not exist yet: its files are kept under this name. */
  draftId?: string;
  permissionMode?: PermissionMode;
}

/** How the person arranged the window. The page works without it: nothing of the host's is kept here. */
export interface Layout {
  /** Absent: as wide as the window suggests. */
  readonly sidebarWidth: Signal<number | null>;
  readonly sidebarHidden: Signal<boolean>;
  readonly foldedProjects: Signal<readonly string[]>;
  readonly openSession: Signal<string | null>;
  /** The side panel's open tab. */
  readonly panel: Signal<string | null>;
  readonly panelWidth: Signal<number | null>;
  /** By session, "" for the one that does not exist yet. */
  draftOf(sessionId: string): Draft;
  keepDraft(sessionId: string, draft: Draft): void;
  /** Texts that wait for the end of a turn: a reload keeps them, a new start does not send old text by surprise. */
  followUps(): ReadonlyMap<string, readonly Writing[]>;
  keepFollowUps(sessionId: string, followUps: readonly Writing[]): void;
  /** Writes down at once what is waiting to be written. */
  save(): void;
}

type Store = Pick<Storage, "getItem" | "setItem"> | undefined;

/** `storage` lasts, `windowStorage` as long as the window. */
export function createLayout(storage: Store, windowStorage: Store): Layout {
  const stored = readRecord(storage);
  const followUps = new Map<string, readonly Writing[]>(readFollowUps(readRecord(windowStorage).followUps));
  const drafts = new Map(readDrafts(stored.drafts));
  let timer: ReturnType<typeof setTimeout> | undefined;

  const save = () => {
    clearTimeout(timer);
    timer = undefined;
    const record = {
      sidebarWidth: layout.sidebarWidth.peek(),
      sidebarHidden: layout.sidebarHidden.peek(),
      foldedProjects: layout.foldedProjects.peek(),
      openSession: layout.openSession.peek(),
      panel: layout.panel.peek(),
      panelWidth: layout.panelWidth.peek(),
      drafts: [...drafts].slice(-MOST_DRAFTS),
    };
    write(storage, record);
  };
  const saveSoon = () => {
    timer ??= setTimeout(save, SAVE_AFTER_MS);
  };

  const layout: Layout = {
    sidebarWidth: signal(asNumber(stored.sidebarWidth)),
    sidebarHidden: signal(stored.sidebarHidden === true),
    foldedProjects: signal(texts(stored.foldedProjects)),
    openSession: signal(asString(stored.openSession)),
    panel: signal(asString(stored.panel)),
    panelWidth: signal(asNumber(stored.panelWidth)),
    draftOf: (sessionId) => drafts.get(sessionId) ?? NOTHING_WRITTEN,
    keepDraft(sessionId, draft) {
      // Deleted first, so that the drafts touched last are the last to go.
      drafts.delete(sessionId);
      if (hasContent(draft) || draft.permissionMode) drafts.set(sessionId, draft);
      saveSoon();
    },
    followUps: () => followUps,
    keepFollowUps(sessionId, waiting) {
      if (waiting.length === 0 && !followUps.has(sessionId)) return;
      if (waiting.length > 0) followUps.set(sessionId, waiting);
      else followUps.delete(sessionId);
      write(windowStorage, { followUps: [...followUps] });
    },
    save() {
      if (timer !== undefined) save();
    },
  };

  effect(() => {
    layout.sidebarWidth.value;
    layout.sidebarHidden.value;
    layout.foldedProjects.value;
    layout.openSession.value;
    layout.panel.value;
    layout.panelWidth.value;
    saveSoon();
  });
  return layout;
}

function write(storage: Store, record: object): void {
  try {
    storage?.setItem(RECORD, JSON.stringify(record));
  } catch {
    // A full or forbidden storage costs the arrangement, nothing else.
  }
}

function readRecord(storage: Store): Record<string, unknown> {
  try {
    return asRecord(JSON.parse(storage?.getItem(RECORD) ?? "{}")) ?? {};
  } catch {
    return {};
  }
}

function readDrafts(value: unknown): [string, Draft][] {
  return (asArray(value) ?? []).flatMap((entry): [string, Draft][] => {
    const [key, draft] = asArray(entry) ?? [];
    const record = asRecord(draft);
    if (typeof key !== "string" || !record) return [];
    const permissionMode = PERMISSION_MODES.find((mode) => mode === record.permissionMode);
    const draftId = asString(record.draftId);
    return [
      [
        key,
        { ...readWriting(record), ...(permissionMode && { permissionMode }), ...(draftId && { draftId }) },
      ],
    ];
  });
}

function readFollowUps(value: unknown): [string, Writing[]][] {
  return (asArray(value) ?? []).flatMap((entry): [string, Writing[]][] => {
    const [key, waiting] = asArray(entry) ?? [];
    return typeof key === "string" ? [[key, (asArray(waiting) ?? []).map(readWriting)]] : [];
  });
}

function readWriting(value: unknown): Writing {
  const record = asRecord(value);
  const references = (asArray(record?.references) ?? []).flatMap((entry): SessionReference[] => {
    const reference = asRecord(entry);
    const id = asString(reference?.id);
    const title = asString(reference?.title);
    return id && title ? [{ id, title }] : [];
  });
  const attachments = (asArray(record?.attachments) ?? []).flatMap((entry): AttachmentReference[] => {
    const attachment = asRecord(entry);
    const path = asString(attachment?.path);
    const name = asString(attachment?.name);
    const [width, height] = [asNumber(attachment?.width) ?? 0, asNumber(attachment?.height) ?? 0];
    return path ? [{ path, width, height, ...(name && { name }) }] : [];
  });
  return { text: str(record?.text), references, attachments };
}

const texts = (value: unknown) => (asArray(value) ?? []).filter((entry) => typeof entry === "string");
