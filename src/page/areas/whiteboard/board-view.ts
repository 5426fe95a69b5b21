import { batch, type ReadonlySignal, type Signal, signal } from "@preact/signals";
import type { ShellEvent } from "../../../shared/protocol/shell-protocol.ts";
import { errorMessage } from "../../../shared/text/error-message.ts";
import {
  type WhiteboardBlock,
  type WhiteboardDocument,
  WhiteboardError,
} from "../../../shared/whiteboard/whiteboard-document.ts";
import type { Host } from "../../host/bridge.ts";
import { keepBeside } from "../../store/kept/keep-beside.ts";
import type { KeptDrafts } from "../../store/kept/kept-drafts.ts";
import { onePer } from "../../store/one-per.ts";
import type { Session } from "../../store/session/session.ts";
import { NOTHING_WRITTEN } from "../../store/writing/writing.ts";

/** How often a change is tried again, because the agent was faster, before the person is told. */
const MOST_ATTEMPTS = 4;

/** A note being written. */
export interface NoteDraft {
  id: string;
  text: string;
  /** The block when editing began; absent for a new note. */
  seen?: WhiteboardBlock | undefined;
  /** The block was changed elsewhere meanwhile, so both versions are shown. */
  isBeside?: boolean;
}

/** A session's board in the page, with the note being written. */
export interface BoardView {
  readonly board: ReadonlySignal<WhiteboardDocument | null>;
  /** The blocks that others changed last. */
  readonly fresh: ReadonlySignal<ReadonlySet<string>>;
  readonly problem: ReadonlySignal<string | null>;
  readonly draft: Signal<NoteDraft | null>;
  read(): Promise<void>;
  /**
   * Replaces or removes a block that the person has seen. Changes by others elsewhere on the board stay; fails when
   * this block was changed.
   */
  replace(id: string, seen: WhiteboardBlock | undefined, next: WhiteboardBlock | null): Promise<void>;
}

type BoardChange = Extract<ShellEvent, { kind: "whiteboard-changed" }>;

/** The last change of a board by others. */
export const lastBoardChange = onePer((host: Host): ReadonlySignal<BoardChange | null> => {
  const change = signal<BoardChange | null>(null);
  host.onShellEvent((event) => {
    if (event.kind === "whiteboard-changed") change.value = event;
  });
  return change;
});

export const boardView = onePer(createView, (_host, session) => session);

export const newNote = (text = ""): NoteDraft => ({ id: `note-${crypto.randomUUID()}`, text });

/** The unsaved note, which survives the window. If it was to replace another note, it is a new one after that. */
function keptNote(session: Session, drafts: KeptDrafts): Signal<NoteDraft | null> {
  const keyOf = (id: string | null) => `note ${id ?? ""}`;
  const { text } = drafts.draftOf(keyOf(session.id.peek()));
  const draft = signal(text === "" ? null : newNote(text));
  keepBeside(drafts, session.id, keyOf, () => {
    const note = draft.value;
    return { ...NOTHING_WRITTEN, text: note && note.text !== seenText(note) ? note.text : "" };
  });
  return draft;
}

/** The text when editing began. */
export const seenText = ({ seen }: NoteDraft) => (seen?.type === "markdown" ? seen.text : "");

function createView(host: Host, session: Session, drafts: KeptDrafts): BoardView {
  const board = signal<WhiteboardDocument | null>(null);
  const fresh = signal<ReadonlySet<string>>(new Set());
  const problem = signal<string | null>(null);

  /** Unchanged blocks stay the same objects, so that they are not rendered again. */
  const take = (next: WhiteboardDocument, isOwn: boolean) => {
    const before = board.peek();
    const isSameBoard = before?.sessionId === next.sessionId;
    // Answers may arrive in another order.
    if (isSameBoard && next.revision <= before.revision) return;
    const blocks = next.blocks.map((block) => before?.blocks.find((old) => isSame(old, block)) ?? block);
    batch(() => {
      board.value = { ...next, blocks };
      problem.value = null;
      const changed = blocks.filter((block) => !before?.blocks.includes(block));
      fresh.value = new Set(isOwn || !isSameBoard ? [] : changed.map(({ id }) => id));
    });
  };
  const readBoard = async () => {
    const sessionId = session.id.peek() ?? "";
    const answer = await host.request("app/whiteboard/read", { sessionId });
    // The session's id may have changed, when the person went back to an earlier request.
    if (sessionId === session.id.peek()) take(answer.board, false);
  };
  const read = async () => {
    try {
      await readBoard();
    } catch (error) {
      problem.value = errorMessage(error);
    }
  };
  return {
    ...{ board, fresh, problem, read },
    draft: keptNote(session, drafts),
    async replace(id, seen, next) {
      for (let attempt = 1; ; attempt++) {
        const current = board.peek();
        if (
          !current ||
          !isSame(
            current.blocks.find((block) => block.id === id),
            seen,
          )
        ) {
          throw new WhiteboardError("conflict");
        }
        const { sessionId, title, revision } = current;
        const blocks = withBlock(current.blocks, id, next);
        try {
          const saved = { sessionId, expectedRevision: revision, title, blocks };
          take((await host.request("app/whiteboard/save", saved)).board, true);
          return;
        } catch (error) {
          await readBoard();
          if (attempt === MOST_ATTEMPTS || board.peek()?.revision === revision) throw error;
        }
      }
    },
  };
}

const isSame = (one: WhiteboardBlock | undefined, other: WhiteboardBlock | undefined) =>
  JSON.stringify(one) === JSON.stringify(other);

function withBlock(
  blocks: readonly WhiteboardBlock[],
  id: string,
  next: WhiteboardBlock | null,
): WhiteboardBlock[] {
  const isThere = blocks.some((block) => block.id === id);
  if (next && !isThere) return [...blocks, next];
  return blocks.flatMap((block) => (block.id === id ? (next ?? []) : block));
}
