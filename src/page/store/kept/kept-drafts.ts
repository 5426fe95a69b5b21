import { type ReadonlySignal, signal } from "@preact/signals";
import type { AttachmentReference } from "../../../shared/prompts/attachment-block.ts";
import type { AgentIntent } from "../../../shared/protocol/agent-events.ts";
import { PERMISSION_MODES, type PermissionMode } from "../../../shared/settings/settings.ts";
import { asArray, asNumber, asRecord, asString, str } from "../../../shared/text/json-values.ts";
import {
  hasContent,
  joinWritings,
  NOTHING_WRITTEN,
  type SessionReference,
  type Writing,
} from "../writing/writing.ts";
import { readRecord, type Store, write } from "./storage.ts";

/** Beyond it the oldest ones go that only keep a chosen mode. */
const MOST_DRAFTS = 60;
/** Beyond it the oldest texts go: nobody takes away those of deleted sessions. */
const MOST_TEXTS = 500;
const SAVE_AFTER_MS = 300;
/** Each draft has a record of its own: what one types costs as much as that text, and a huge one spoils no other. */
const PREFIX = "draft ";
const FOLLOW_UPS = "follow-ups";
/** How the names of sessions begin that don't exist yet. */
export const DRAFT_PREFIX = "draft-";

/** What the person left in the console of a session. */
export interface Draft extends Writing {
  /** Of a session that does not exist yet: its files are kept under this name. */
  draftId?: string;
  permissionMode?: PermissionMode;
  /** What was written about the lines of a change. Whoever shows them reads them anew. */
  comments?: readonly unknown[];
}

/** Everything written and not sent, by session; "" is the one that does not exist yet. */
export interface KeptDrafts {
  draftOf(sessionId: string): Draft;
  keepDraft(sessionId: string, draft: Draft): void;
  /** The sessions whose text is too long to be kept. */
  readonly tooLong: ReadonlySignal<ReadonlySet<string>>;
  /** Texts that wait for the end of a turn. After a new start they stand in the console: nothing is sent by surprise. */
  followUps(): ReadonlyMap<string, readonly Writing[]>;
  keepFollowUps(sessionId: string, followUps: readonly Writing[]): void;
  /** Writes down at once what is waiting to be written. */
  saveDrafts(): void;
}

/** `storage` lasts, `windowStorage` as long as the window. */
export function keepDrafts(storage: Store, windowStorage: Store): KeptDrafts {
  const drafts = new Map(storedDrafts(storage));
  const followUps = new Map(readFollowUps(readRecord(storage, FOLLOW_UPS).waiting));
  const tooLong = signal<ReadonlySet<string>>(new Set());
  const changed = new Set<string>();
  let timer: ReturnType<typeof setTimeout> | undefined;

  const saveDrafts = () => {
    clearTimeout(timer);
    timer = undefined;
    for (const sessionId of changed) {
      const draft = drafts.get(sessionId);
      if (!draft) storage?.removeItem(PREFIX + sessionId);
      const isKept = !draft || write(storage, PREFIX + sessionId, { ...draft, at: Date.now() });
      if (tooLong.peek().has(sessionId) === !isKept) continue;
      const others = [...tooLong.peek()].filter((other) => other !== sessionId);
      tooLong.value = new Set(isKept ? others : [...others, sessionId]);
    }
    changed.clear();
  };
  const change = (sessionId: string) => {
    changed.add(sessionId);
    timer ??= setTimeout(saveDrafts, SAVE_AFTER_MS);
  };
  const keepDraft = (sessionId: string, draft: Draft) => {
    // Deleted first, so that the drafts touched last are the last to go.
    const wasKept = drafts.delete(sessionId);
    const isKept = isWritten(draft) || draft.permissionMode !== undefined;
    if (isKept) drafts.set(sessionId, draft);
    if (isKept || wasKept) change(sessionId);
    if (drafts.size <= MOST_DRAFTS) return;
    const isSpare = (kept: Draft) => drafts.size > MOST_TEXTS || !isWritten(kept);
    const [oldest] = [...drafts].find(([key, kept]) => key !== sessionId && isSpare(kept)) ?? [];
    if (oldest !== undefined && drafts.delete(oldest)) change(oldest);
  };
  const saveFollowUps = () => void write(storage, FOLLOW_UPS, { waiting: [...followUps] });
  const keepFollowUps = (sessionId: string, waiting: readonly Writing[]) => {
    const before = followUps.get(sessionId)?.length ?? 0;
    if (waiting.length === 0 && before === 0) return;
    if (waiting.length > 0) followUps.set(sessionId, waiting);
    else followUps.delete(sessionId);
    if (waiting.length >= before) return saveFollowUps();
    // What an ending host gives back is written down as a draft first: the page can end between two writes.
    queueMicrotask(() => {
      saveDrafts();
      saveFollowUps();
    });
  };
  const draftOf = (sessionId: string): Draft => drafts.get(sessionId) ?? NOTHING_WRITTEN;

  const isReload = readRecord(windowStorage, FOLLOW_UPS).isOpen === true;
  write(windowStorage, FOLLOW_UPS, { isOpen: true });
  for (const [key, waiting] of [...followUps]) {
    // A session that had just been begun may not exist: its request stands in the console for the next one.
    const isBegun = key.startsWith(DRAFT_PREFIX);
    if (isReload && !isBegun) continue;
    const sessionId = isBegun ? "" : key;
    const draft = draftOf(sessionId);
    // The console may not have been written down again since it was sent.
    const lost = waiting.filter(({ text }) => text.trim() !== draft.text.trim());
    const written = joinWritings([...lost, draft]);
    // After a reload the host may still be making it under this name.
    const hasFiles = isBegun && !isReload && written.attachments.length > 0;
    keepDraft(sessionId, { ...(hasFiles && { draftId: key }), ...draft, ...written });
    keepFollowUps(key, []);
  }
  return {
    draftOf,
    keepDraft,
    tooLong,
    followUps: () => followUps,
    keepFollowUps,
    saveDrafts,
  };
}

const isWritten = (draft: Draft) => hasContent(draft) || (draft.comments ?? []).length > 0;

/** The one touched last comes last. */
function storedDrafts(storage: Store): [string, Draft][] {
  const names = Array.from({ length: storage?.length ?? 0 }, (_, index) => storage?.key(index) ?? "");
  return names
    .filter((name) => name.startsWith(PREFIX))
    .map((name) => ({ name, record: readRecord(storage, name) }))
    .toSorted((a, b) => (asNumber(a.record.at) ?? 0) - (asNumber(b.record.at) ?? 0))
    .map(({ name, record }) => [name.slice(PREFIX.length), readDraft(record)]);
}

function readDraft(record: Record<string, unknown>): Draft {
  const permissionMode = PERMISSION_MODES.find((mode) => mode === record.permissionMode);
  const draftId = asString(record.draftId);
  const comments = asArray(record.comments);
  return {
    ...readWriting(record),
    ...(permissionMode && { permissionMode }),
    ...(draftId && { draftId }),
    ...(comments && { comments }),
  };
}

function readFollowUps(value: unknown): [string, readonly Writing[]][] {
  return (asArray(value) ?? []).flatMap((entry): [string, readonly Writing[]][] => {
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
  // The host reads it anew.
  const intent = record?.intent as AgentIntent | undefined;
  return { text: str(record?.text), references, attachments, ...(intent && { intent }) };
}
