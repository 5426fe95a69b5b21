import { effect, type ReadonlySignal } from "@preact/signals";
import { NOTHING_WRITTEN } from "../writing/writing.ts";
import type { Draft, KeptDrafts } from "./kept-drafts.ts";

/** Stores text written beside a session's conversation under the session's id, also when that changes. */
export function keepBeside(
  drafts: KeptDrafts,
  sessionId: ReadonlySignal<string | null>,
  keyOf: (sessionId: string | null) => string,
  written: () => Draft,
): void {
  effect(() => {
    const key = keyOf(sessionId.value);
    drafts.keepDraft(key, written());
    return () => {
      if (keyOf(sessionId.peek()) !== key) drafts.keepDraft(key, NOTHING_WRITTEN);
    };
  });
}
