/*
 * Takes a conversation back to an earlier request, branches it there, restores files and sets
 * chapter marks, by asking the host and then bringing the session's signals in line with the
 * answer. An edit runs through `rewind`, which prepares the place, checks that the conversation
 * has not moved on, and only then lets the host remove turns; the new text is sent after that.
 * `edit`, `branch` and `mark` run their host calls inside `attempt`, while the preview and the
 * plain restore hand their promise's failure to the caller. `isRewinding` on the session keeps two
 * edits from overlapping.
 */
import { batch } from "@preact/signals";
import type { TurnRestorePreview, TurnRestoreResult } from "../../../shared/protocol/agent-events.ts";
import type { Host } from "../../host/bridge.ts";
import { text } from "../../language.ts";
import { dropTurns } from "../session/items.ts";
import { giveBack, nextMode, nextTurnIndex, type Session } from "../session/session.ts";
import type { Turn } from "../session/turn.ts";
import type { Sessions } from "../sessions/sessions.ts";
import { writingOf } from "../writing/references.ts";
import { hasContent, type Writing } from "../writing/writing.ts";
import type { Attempts } from "./attempt.ts";
import type { Sending } from "./sending.ts";

/** What the person was told before files are taken back. Hosts of earlier versions don't say as of when it holds. */
type SeenFiles = Pick<TurnRestorePreview, "asOf">;

/** Actions on earlier requests. */
export interface EarlierRequests {
  /**
   * Replaces an earlier request; everything after it is removed. With `files`, these are taken back too. Does nothing
   * but answer a new preview when the person would lose changes of which the one they saw does not tell.
   */
  edit(
    session: Session,
    turnIndex: number,
    writing: Writing,
    files?: SeenFiles,
  ): Promise<TurnRestorePreview | undefined>;
  /** Creates a second session with everything before the request. */
  branch(session: Session, turnIndex: number): Promise<Session | null>;
  /**
   * Not run through `attempt`, like `restore`: a failing host call rejects, and the caller has to
   * handle it.
   */
  previewRestore(session: Session, turnIndex: number): Promise<TurnRestorePreview>;
  restore(session: Session, turnIndex: number, seen?: SeenFiles): Promise<TurnRestoreResult>;
  mark(session: Session, turnIndex: number, title: string): Promise<void>;
}

export function createEarlierRequests(
  host: Host,
  sessions: Sessions,
  sending: Sending,
  attempt: Attempts["attempt"],
  settle: (session: Session) => Promise<unknown>,
): EarlierRequests {
  /** Fails when another window has gone on with the conversation: that would be removed unseen. */
  const ensureSeen = async (session: Session) => {
    // Read before catching up, or the comparison would be of the new index with itself. If it was
    // 4 and is 5 afterwards, this throws before the host is asked to remove a turn.
    const next = nextTurnIndex(session);
    await sessions.catchUp(session);
    if (nextTurnIndex(session) > next) throw new Error(restoreTexts.continued());
  };
  // Ends in one of three ways: `changed` with a new preview and the session's turns untouched,
  // `problem` (possibly null) once the turns are removed, or an exception when the host did not
  // fork.
  const rewind = async (session: Session, turnIndex: number, files?: SeenFiles) => {
    await settle(session);
    await ensureSeen(session);
    const sessionId = session.id.peek() ?? "";
    // An empty `files` object still asks for the files to be taken back; `asOf` only decides
    // whether the time is sent along.
    const restoreFiles = files !== undefined;
    const seen = files?.asOf !== undefined && { asOf: files.asOf };
    const result = await host.request("agent/rewind", { sessionId, turnIndex, restoreFiles, ...seen });
    const changed = result.restore?.changed;
    // Must come before the check of `forked`, or a request for a new decision could end as an
    // error.
    if (changed) return { changed };
    if (!result.forked || !result.sessionId) {
      // Files may already be taken back although the fork failed. With one restored and none
      // deleted, 1 + 0 > 0, so the message also says that only the files were undone.
      const { restored = [], deleted = [] } = result.restore ?? {};
      const isUndone = restored.length + deleted.length > 0;
      throw new Error(isUndone ? `${result.forkError}\n${restoreTexts.onlyFiles()}` : result.forkError);
    }
    // Mode, name and turns change in one batch, so that no effect sees the new session id with the
    // old turns. The last request is read before `dropTurns`, which may remove it.
    batch(() => {
      // What was planned is planned again, unless the person has chosen otherwise since the last request.
      const last = session.turns.peek().findLast(({ request }) => request !== null)?.request;
      if (result.mode === "plan" && last?.mode !== "plan") session.mode.value = "plan";
      sessions.name(session, result.sessionId ?? sessionId);
      // A turn without a request index counts as -1 and so does not match. For `turnIndex` 3,
      // requests 3 and 4 match and 2 does not.
      dropTurns(session, ({ request }) => (request?.turnIndex ?? -1) >= turnIndex);
    });
    const problem = restoreFiles && result.restore ? restoreProblem(result.restore) : null;
    return { problem: result.restoreError ?? problem };
  };
  return {
    async edit(session, turnIndex, edited, files) {
      // Planned also if the person chooses another mode for the next message while the earlier request is taken back.
      const { mode: _, ...written } = edited;
      // The mode that came with the edited text is dropped first, so `nextMode` alone decides. It
      // is read before the first await.
      const writing: Writing = nextMode(session) === "plan" ? { ...written, mode: "plan" } : written;
      // A second edit during a running one does not reach the host; its text goes back to the
      // console.
      if (session.isRewinding) {
        giveBack(session, writing);
        return undefined;
      }
      // Filled from inside the callback, and still empty if `rewind` throws.
      let result: { changed?: TurnRestorePreview; problem?: string | null } = {};
      session.isRewinding = true;
      session.sent.value = writing;
      const isRewound = await attempt(session, async () => {
        result = await rewind(session, turnIndex, files);
      });
      session.isRewinding = false;
      const { changed, problem } = result;
      // Here `attempt` has succeeded, so this needs its own exit before sending. The text is not
      // given back to the console: the caller gets the preview and can call again with its `asOf`.
      if (changed) {
        session.sent.value = null;
        return changed;
      }
      if (!isRewound) {
        session.sent.value = null;
        giveBack(session, writing);
        return undefined;
      }
      await sending.start(session, writing);
      // Files that could not be taken back don't hold up the new request; the problem is set once
      // `start` has resolved.
      if (problem) session.problem.value = problem;
      return undefined;
    },
    async branch(session, turnIndex) {
      const isIt = (turn: Turn) => turn.request?.turnIndex === turnIndex;
      const request = session.turns.peek().find(isIt)?.request;
      let twin: Session | null = null;
      await attempt(session, async () => {
        const sessionId = session.id.peek() ?? "";
        await settle(session);
        const answer = await host.request("agent/branch", { sessionId, turnIndex, keepSource: true });
        // Assigned outside the callback's scope: if reading the history fails afterwards, the
        // opened session is still returned. Null means that it failed before this point.
        twin = sessions.open(answer.sessionId);
        twin.folder.value = session.folder.peek();
        await sessions.readHistory(twin);
        const isLeftOut = !twin.turns.peek().some(isIt);
        // The request is put into the new console only if the branch's history lacks it and
        // nothing is written there yet, so no text is doubled or overwritten.
        if (!request || !isLeftOut || hasContent(twin.writing.peek())) return;
        giveBack(twin, writingOf(request));
      });
      return twin;
    },
    previewRestore: (session, turnIndex) =>
      host.request("checkpoint/preview", { sessionId: session.id.peek() ?? "", turnIndex }),
    async restore(session, turnIndex, { asOf } = {}) {
      // If this rejects, the history is not read again. Otherwise the result is returned without
      // waiting for that reading.
      const result = await host.request("checkpoint/restore", {
        sessionId: session.id.peek() ?? "",
        turnIndex,
        ...(asOf !== undefined && { asOf }),
      });
      // The history tells which requests can still be undone.
      void sessions.readHistory(session);
      return result;
    },
    async mark(session, turnIndex, title) {
      await attempt(session, async () => {
        const sessionId = session.id.peek() ?? "";
        const { chapters } = await host.request("app/sessions/chapter", { sessionId, turnIndex, title });
        // The host answers with the chapters, which replace the session's marks as a whole; after
        // a failure the old ones stay.
        session.marks.value = chapters;
      });
    },
  };
}

/** The message when files could not be restored completely. */
function restoreProblem({ failed, reason }: TurnRestoreResult): string | null {
  // Failed files take precedence over a reason, and each gets its own line below the heading.
  if (failed.length > 0) return [restoreTexts.failed(), ...failed].join("\n");
  // Each possible `reason` needs an entry in `unavailable`, since the entry is called without a
  // check.
  return reason ? `${restoreTexts.unchanged()} ${restoreTexts.unavailable[reason]()}` : null;
}

/**
 * The texts are functions, so the language is looked up at each call and not once when the module
 * loads.
 */
export const restoreTexts = {
  changed: () =>
    text(
      "Nada foi desfeito: arquivos mudaram enquanto você decidia. Veja de novo o que será desfeito. O que mudar outra vez fica como está.",
      "Nothing was undone: files changed while you were deciding. Look again at what will be undone. What changes once more stays as it is.",
    ),
  continued: () =>
    text(
      "A conversa continuou em outra janela. Veja o que há de novo antes de editar.",
      "The conversation went on in another window. Look at what is new before you edit.",
    ),
  onlyFiles: () =>
    text(
      "As alterações nos arquivos já foram desfeitas, mas o pedido não foi substituído.",
      "The changes to the files were undone, but the request was not replaced.",
    ),
  unchanged: () => text("Os arquivos ficaram como estão.", "The files stay as they are."),
  failed: () =>
    text(
      "Não foi possível desfazer as alterações destes arquivos:",
      "The changes to these files could not be undone:",
    ),
  unavailable: {
    "no-checkpoint": () =>
      text(
        "Não há cópia dos arquivos do início deste pedido.",
        "There is no copy of the files from the start of this request.",
      ),
    "no-repo": () =>
      text("Só é possível desfazer em uma pasta com Git.", "Undoing is possible only in a folder with Git."),
    "nothing-to-do": () =>
      text(
        "Esta sessão não tem alterações a desfazer desde este pedido.",
        "This session has no changes to undo since this request.",
      ),
  },
};
