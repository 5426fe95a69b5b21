/*
 * Keeps the stored names and chapters of sessions in step with the sessions themselves. Forgetting
 * a session drops both. When a request was answered with a new session id, the old session's name
 * and chapters are either copied, if it is kept, or moved to the new id.
 */
import type { SessionRegistryEntry } from "../../host/sessions/registry-entry.ts";
import { readRegistry } from "../../host/sessions/registry-store.ts";
import {
  copySessionChapters,
  forgetSessionChapters,
  moveSessionChapters,
} from "../../host/sessions/session-chapters.ts";
import {
  forgetSessionName,
  forkedTitle,
  moveSessionName,
  readSessionNames,
  setSessionName,
} from "../../host/sessions/session-names.ts";
import { asRecord, str } from "../../shared/text/json-values.ts";

export function forgetSession(sessionId: string): void {
  forgetSessionName(sessionId);
  forgetSessionChapters(sessionId);
}

/** Takes names and marks along when a branch or a rewind made a new session. True when it made one. */
export function followNewSession(rawParams: unknown, rawResult: unknown): boolean {
  const params = asRecord(rawParams) ?? {};
  const source = str(params.sessionId);
  const target = str(asRecord(rawResult)?.sessionId);
  // An answer without an id, or with the id that was sent, leaves both stores as they are.
  if (!target || target === source) return false;
  const turnIndex = typeof params.turnIndex === "number" ? params.turnIndex : undefined;
  if (params.keepSource === true) {
    nameCopy(source, target);
    // The turn that was branched from stays in the copy.
    copySessionChapters(source, target, turnIndex === undefined ? undefined : turnIndex + 1);
  } else {
    // The index is passed on unchanged here: for turnIndex 3 a move gets 3, where a copy gets 4.
    moveSessionName(source, target);
    moveSessionChapters(source, target, turnIndex);
  }
  return true;
}

function nameCopy(source: string, target: string): void {
  const names = readSessionNames();
  const registry = readRegistry();
  // A stored name wins over the registry's title, even an empty one.
  const titleOf = (sessionId: string, entry: SessionRegistryEntry | undefined) =>
    names.get(sessionId) ?? entry?.title ?? "";
  const base = titleOf(source, registry.get(source));
  // A source with a blank title leaves the copy unnamed.
  if (!base.trim()) return;
  const taken = [...registry].map(([sessionId, entry]) => titleOf(sessionId, entry));
  setSessionName(target, forkedTitle(base, taken));
}
