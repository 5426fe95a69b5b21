import { type ReadonlySignal, signal } from "@preact/signals";
import type { AttachmentReference } from "../../../shared/prompts/attachment-block.ts";
import type { AgentIntent } from "../../../shared/protocol/agent-events.ts";
import { LEFT_BY_ANOTHER } from "../../../shared/protocol/ipc-protocol.ts";
import { isUnbegun } from "../../../shared/sessions/draft-id.ts";
import { PERMISSION_MODES, type PermissionMode } from "../../../shared/settings/settings.ts";
import { asArray, asNumber, asRecord, asString, str } from "../../../shared/text/json-values.ts";
import {
  hasContent,
  isWithin,
  joinWritings,
  NOTHING_WRITTEN,
  type SessionReference,
  type Writing,
} from "../writing/writing.ts";
import { readRecord, type Store, write } from "./storage.ts";

/** Above this number, the oldest drafts that only contain a chosen mode are removed. */
const MOST_DRAFTS = 60;
/** Above this number, the oldest texts are removed, since those of deleted sessions are never cleared. */
const MOST_TEXTS = 500;
const SAVE_AFTER_MS = 300;
/** Each draft has its own record, so that typing only writes that text, and a huge one does not affect others. */
const PREFIX = "draft ";
const FOLLOW_UPS = "follow-ups";
const LEFT = new RegExp(`^(${LEFT_BY_ANOTHER}\\d+ )+`);

/** What a request was written for: its place, mode and model, and whatever areas add. */
export type Choices = Readonly<Record<string, unknown>>;

/** The unsent content of a session's console. */
export interface Draft extends Writing {
  /** For a new session: the id under which its files are stored. */
  draftId?: string;
  permissionMode?: PermissionMode;
  /** Checked where they are used. */
  choices?: Choices;
  /** When it was stored, if that was an earlier page. */
  at?: number;
  /** Comments on the lines of a change; checked where they are shown. */
  comments?: readonly unknown[];
  /** The fields of a form; checked where they are shown. */
  form?: Readonly<Record<string, unknown>>;
  /** Fields that are only kept in memory while the page lives, and never stored. */
  secrets?: Readonly<Record<string, unknown>>;
}

/** All unsent texts by session; "" is the new session. */
export interface KeptDrafts {
  draftOf(sessionId: string): Draft;
  keepDraft(sessionId: string, draft: Draft): void;
  /** The sessions whose text is too long to be stored. */
  readonly tooLong: ReadonlySignal<ReadonlySet<string>>;
  /**
   * Messages waiting for the end of a turn. After a restart they return to the console, so that nothing is sent
   * unexpectedly.
   */
  followUps(): ReadonlyMap<string, readonly Writing[]>;
  keepFollowUps(sessionId: string, followUps: readonly Writing[]): void;
  /** The sessions for which anything is stored, also beside the console. */
  writtenFor(): ReadonlySet<string>;
  /** Moves everything written for a session to the id that it has now. */
  moveTexts(from: string, to: string): void;
  /** Takes out the messages that wait for a session. For one that never began, that is all that was written for it. */
  takeWaiting(sessionId: string): readonly Writing[];
  /**
   * What an earlier page had stored for new sessions, by their drafts' ids. They may have begun with it: a page that
   * is ended right after it has sent a request can't note that anymore.
   */
  readonly perhapsSent: Map<string, Writing>;
  /** Stores pending changes at once. */
  saveDrafts(): void;
}

/** `storage` is permanent, `windowStorage` lasts as long as the window. */
export function keepDrafts(storage: Store, windowStorage: Store): KeptDrafts {
  joinLeft(storage);
  const drafts = new Map(storedDrafts(storage));
  const keptFollowUps = readRecord(storage, FOLLOW_UPS);
  const followUps = new Map(readFollowUps(keptFollowUps.waiting));
  const tooLong = signal<ReadonlySet<string>>(new Set());
  const changed = new Set<string>();
  let timer: ReturnType<typeof setTimeout> | undefined;

  const saveDrafts = () => {
    clearTimeout(timer);
    timer = undefined;
    // Removals last: the text may have moved to another name, and the workbench may end between two writes.
    const isRemoved = (sessionId: string) => Number(!drafts.has(sessionId));
    for (const sessionId of [...changed].sort((one, other) => isRemoved(one) - isRemoved(other))) {
      const draft = drafts.get(sessionId);
      if (!draft) storage?.removeItem(PREFIX + sessionId);
      const { secrets: _, ...kept } = draft ?? {};
      const isKept = !draft || write(storage, PREFIX + sessionId, { at: Date.now(), ...kept });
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
    // Deleted first, so that the draft moves to the end, since the oldest are removed first.
    const wasKept = drafts.delete(sessionId);
    const isKept = isWritten(draft) || draft.permissionMode !== undefined || draft.choices !== undefined;
    if (isKept) drafts.set(sessionId, draft);
    if (isKept || wasKept) change(sessionId);
    if (drafts.size <= MOST_DRAFTS) return;
    const isSpare = (kept: Draft) => drafts.size > MOST_TEXTS || !isWritten(kept);
    const [oldest] = [...drafts].find(([key, kept]) => key !== sessionId && isSpare(kept)) ?? [];
    if (oldest !== undefined && drafts.delete(oldest)) change(oldest);
  };
  const saveFollowUps = () => void write(storage, FOLLOW_UPS, { waiting: [...followUps], at: Date.now() });
  const keepFollowUps = (sessionId: string, waiting: readonly Writing[]) => {
    const before = followUps.get(sessionId)?.length ?? 0;
    if (waiting.length === 0 && before === 0) return;
    if (waiting.length > 0) followUps.set(sessionId, waiting);
    else followUps.delete(sessionId);
    if (waiting.length >= before) return saveFollowUps();
    // Later in the same tick, since a message given back by an ending host is first stored as a draft: the page may
    // end between the two writes.
    queueMicrotask(() => {
      saveDrafts();
      saveFollowUps();
    });
  };
  const draftOf = (sessionId: string): Draft => drafts.get(sessionId) ?? NOTHING_WRITTEN;

  const writtenFor = () => new Set([...[...drafts.keys()].map(sessionIn), ...followUps.keys()]);
  const moveTexts = (from: string, to: string) => {
    for (const [key, written] of [...drafts]) {
      if (sessionIn(key) !== from) continue;
      const name = key.slice(0, key.length - from.length) + to;
      keepDraft(name, joinDrafts(draftOf(name), written));
      keepDraft(key, NOTHING_WRITTEN);
    }
    // The session has begun with the first one.
    const waiting = (followUps.get(from) ?? []).slice(isUnbegun(from) ? 1 : 0);
    keepFollowUps(to, [...(followUps.get(to) ?? []), ...waiting]);
    keepFollowUps(from, []);
  };
  const takeWaiting = (sessionId: string) => {
    const waiting = followUps.get(sessionId) ?? [];
    keepFollowUps(sessionId, []);
    if (!isUnbegun(sessionId)) return waiting;
    const typedSince = draftOf(sessionId);
    keepDraft(sessionId, NOTHING_WRITTEN);
    return [...waiting, typedSince];
  };

  const perhapsSent = new Map<string, Writing>();
  const { draftId: lastDraft, ...lastWritten } = draftOf("");
  if (lastDraft) perhapsSent.set(lastDraft, lastWritten);
  for (const [key, [first]] of followUps) if (isUnbegun(key) && first) perhapsSent.set(key, first);

  const isReload = readRecord(windowStorage, FOLLOW_UPS).isOpen === true;
  write(windowStorage, FOLLOW_UPS, { isOpen: true });
  // After a reload the host still knows the sessions, also those that it is just starting.
  for (const key of isReload ? [] : writtenFor()) {
    // A session that was just starting may not exist, so its texts return to the console of the next new one.
    const sessionId = isUnbegun(key) ? "" : key;
    const draft = draftOf(sessionId);
    const { choices } = draftOf(key);
    // The console may still have the stored text of a message that was sent meanwhile.
    const lost = takeWaiting(key).filter((waiting) => !isSame(draft, waiting));
    if (lost.length === 0) continue;
    const written = joinWritings([...lost, draft]);
    const hasFiles = isUnbegun(key) && written.attachments.length > 0;
    const at = draft.at ?? asNumber(keptFollowUps.at);
    keepDraft(sessionId, {
      ...(hasFiles && { draftId: key }),
      ...draft,
      ...written,
      ...(choices && { choices }),
      ...(at && { at }),
    });
  }
  return {
    draftOf,
    keepDraft,
    tooLong,
    followUps: () => followUps,
    keepFollowUps,
    writtenFor,
    moveTexts,
    takeWaiting,
    perhapsSent,
    saveDrafts,
  };
}

/** Whether texts under this key wait for an agent's session; a chat's key has several words. */
export const isOfSession = (key: string) => sessionIn(key) === key && !isUnbegun(key);

/** Texts beside the console are stored under a name that ends with the session's id. */
const sessionIn = (key: string) => key.slice(key.lastIndexOf(" ") + 1);

/** Unlike `isWithin`: a message that waits may have the same words as the beginning of the next one. */
const isSame = (draft: Writing, { text, attachments }: Writing) =>
  text.trim() === draft.text.trim() &&
  attachments.every(({ path }) => draft.attachments.some((attached) => attached.path === path));

const isWritten = (draft: Draft) =>
  hasContent(draft) || (draft.comments ?? []).length > 0 || draft.form !== undefined;

/** Adds drafts that a second window has stored under the same names. */
function joinLeft(storage: Store): void {
  for (const left of namesIn(storage)) {
    const name = left.replace(LEFT, "");
    if (name === left) continue;
    const record = readRecord(storage, left);
    for (const [sessionId, theirs] of draftsIn(name, record)) {
      const mine = readDraft(readRecord(storage, PREFIX + sessionId));
      write(storage, PREFIX + sessionId, { ...joinDrafts(mine, theirs), at: Date.now() });
    }
    storage?.removeItem(left);
  }
}

/** Joins two texts for the same session. Where only one can stay, that is the first. */
function joinDrafts(mine: Draft, theirs: Draft): Draft {
  const comments = [...(mine.comments ?? []), ...(theirs.comments ?? [])];
  const form = { ...theirs.form, ...mine.form };
  return {
    ...{ ...theirs, ...mine, ...(!isWithin(mine, theirs) && joinWritings([mine, theirs])) },
    ...(comments.length > 0 && { comments }),
    ...((mine.form || theirs.form) && { form }),
  };
}

function draftsIn(name: string, record: Record<string, unknown>): [sessionId: string, draft: Draft][] {
  if (name.startsWith(PREFIX)) return [[name.slice(PREFIX.length), readDraft(record)]];
  if (name !== FOLLOW_UPS) return [];
  return readFollowUps(record.waiting).map(([key, waiting]) => [
    isUnbegun(key) ? "" : key,
    joinWritings(waiting),
  ]);
}

const namesIn = (storage: Store) =>
  Array.from({ length: storage?.length ?? 0 }, (_, index) => storage?.key(index) ?? "");

/** In the order of their last change. */
function storedDrafts(storage: Store): [string, Draft][] {
  return namesIn(storage)
    .filter((name) => name.startsWith(PREFIX))
    .map((name) => ({ name, record: readRecord(storage, name) }))
    .toSorted((a, b) => (asNumber(a.record.at) ?? 0) - (asNumber(b.record.at) ?? 0))
    .map(({ name, record }) => [name.slice(PREFIX.length), readDraft(record)]);
}

function readDraft(record: Record<string, unknown>): Draft {
  const permissionMode = PERMISSION_MODES.find((mode) => mode === record.permissionMode);
  const draftId = asString(record.draftId);
  const at = asNumber(record.at);
  const comments = asArray(record.comments);
  const form = asRecord(record.form);
  const choices = asRecord(record.choices);
  return {
    ...readWriting(record),
    ...(permissionMode && { permissionMode }),
    ...(draftId && { draftId }),
    ...(at && { at }),
    ...(comments && { comments }),
    ...(form && { form }),
    ...(choices && { choices }),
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
  // Checked by the host.
  const intent = record?.intent as AgentIntent | undefined;
  const mode = record?.mode;
  const sentAt = asNumber(record?.sentAt);
  return {
    ...{ text: str(record?.text), references, attachments },
    ...(intent && { intent }),
    ...((mode === "plan" || mode === "build") && { mode }),
    ...(sentAt && { sentAt }),
  };
}
