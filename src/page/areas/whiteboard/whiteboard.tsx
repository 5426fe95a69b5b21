/*
 * Draws a session's whiteboard from the signals of one view object: the board, the last problem,
 * the draft being written and the ids of fresh blocks. Effects ask the view to read the board, and
 * the new content arrives through those signals. Each block draws its own buttons and a body that
 * depends on its type. There is a single draft for the whole board, and its id decides where the
 * editor appears: in the block with the same id, or in a section of its own at the end.
 */
import { useSignalEffect } from "@preact/signals";
import { useEffect, useState } from "preact/hooks";
import type { WhiteboardBlock } from "../../../shared/whiteboard/whiteboard-document.ts";
import type { Session } from "../../store/session/session.ts";
import { useWorkbench } from "../../store/workbench.ts";
import { Markdown } from "../../text/markdown.tsx";
import { Failure, useAction } from "../../ui/action.tsx";
import { IconButton } from "../../ui/icon-button.tsx";
import { Icon } from "../../ui/icons.tsx";
import { Mark } from "../../ui/mark.tsx";
import { Question } from "../../ui/surfaces/dialog.tsx";
import { type BoardView, boardView, lastBoardChange, newNote } from "./board-view.ts";
import { CodeExcerpt } from "./code-excerpt.tsx";
import { FlowDiagram } from "./diagrams/flow-diagram.tsx";
import { Near } from "./diagrams/near.tsx";
import { SequenceDiagram } from "./diagrams/sequence-diagram.tsx";
import { NoteEditor } from "./note-editor.tsx";
import { texts } from "./texts.ts";
import "./whiteboard.css";

/** The board on which the person and the agent draw, beside the conversation. */
export default function Whiteboard({ session }: { session: Session }) {
  const { host, layout } = useWorkbench();
  const view = boardView(host, session, layout);
  const changes = lastBoardChange(host);
  const sessionId = session.id.value;
  // Reading sessionId from the signal above makes a changed id read the board again, even if the
  // view stays the same. The void keeps the promise from becoming the effect's return value, which
  // is reserved for a cleanup function.
  useEffect(() => void view.read(), [view, sessionId]);
  useSignalEffect(() => {
    // Changes to boards of other sessions are ignored. The id is only peeked at, so this effect
    // runs again for a new change, not for a new id, which the effect above handles.
    if (changes.value?.sessionId === session.id.peek()) void view.read();
  });
  const board = view.board.value;
  const problem = view.problem.value;
  const draft = view.draft.value;
  // A problem takes the whole place only while there is no board. Once one has been read, a later
  // problem appears above the blocks and they stay visible. With neither board nor problem,
  // nothing is drawn yet.
  if (!board) return problem ? <Unreadable problem={problem} read={view.read} /> : null;
  // Also true when the block being edited has disappeared from the board in the meantime: the
  // editor then moves to the end, and the draft stays on screen.
  const isNew = draft && !board.blocks.some(({ id }) => id === draft.id);
  return (
    <>
      {isDrawnOn(session) && (
        <div class="board-strip">
          <Mark state="runs" />
          <p>{texts.agentDraws()}</p>
        </div>
      )}
      <div class="board">
        {board.title !== "" && <h3>{board.title}</h3>}
        {board.blocks.length === 0 && !draft && <p class="dim empty-board">{texts.empty()}</p>}
        <Failure message={problem} />
        {board.blocks.map((block) => (
          <Block key={block.id} block={block} view={view} session={session} />
        ))}
        {isNew && (
          <section class="block">
            <NoteEditor view={view} draft={draft} />
          </section>
        )}
        {!draft && (
          <button
            type="button"
            class="button quiet"
            onClick={() => {
              // Setting the draft opens the editor and also hides this button and the pencils of
              // all blocks, so a second draft can't replace the first from here.
              view.draft.value = newNote();
            }}
          >
            <Icon name="plus" />
            {texts.write()}
          </button>
        )}
      </div>
    </>
  );
}

/** Whether the last step of the running turn changed the board. */
function isDrawnOn({ status, turns }: Session): boolean {
  const items = turns.value.at(-1)?.items.value ?? [];
  // Items after the last tool call don't count: a whiteboard_apply followed by plain text still
  // shows the strip, but one followed by another tool doesn't. Without turns the list is empty and
  // no step is found.
  const step = items.findLast((item) => item.kind === "tool");
  return status.value === "running" && step?.kind === "tool" && step.name === "whiteboard_apply";
}

function Unreadable({ problem, read }: { problem: string; read: () => Promise<void> }) {
  return (
    <div class="board">
      <Failure message={problem} />
      <button type="button" class="button quiet" onClick={() => void read()}>
        {texts.tryAgain()}
      </button>
    </div>
  );
}

/**
 * Shared by the block and its two halves; each half leaves out the property it has no use for.
 */
interface BlockProps {
  block: WhiteboardBlock;
  view: BoardView;
  session: Session;
}

function Block({ block, view, session }: BlockProps) {
  const draft = view.draft.value;
  // The editor takes the place of the block's content, unless the draft is marked isBeside: then
  // the block and its buttons stay visible above the editor.
  const isWritten = draft?.id === block.id;
  return (
    <section class={view.fresh.value.has(block.id) ? "block fresh" : "block"}>
      {(!isWritten || draft.isBeside) && (
        <>
          <Actions block={block} view={view} />
          <Content block={block} session={session} />
        </>
      )}
      {isWritten && <NoteEditor view={view} draft={draft} />}
    </section>
  );
}

function Actions({ block, view }: Omit<BlockProps, "session">) {
  // This problem belongs to the removal of this one block and is shown under its buttons, apart
  // from the view's own problem at the top of the board.
  const { run, problem } = useAction();
  // The cross only opens the question. The block is removed once the person agrees, by replacing
  // it with null.
  const [isAsking, setAsking] = useState(false);
  return (
    <>
      <div class="block-actions">
        {block.type === "markdown" && !view.draft.value && (
          <IconButton
            icon="pencil"
            name={texts.edit()}
            press={() => {
              // Taking over the block's id is what makes the editor appear in its place. The block
              // as it was drawn at this moment is kept in seen, next to the text that is going to
              // change.
              view.draft.value = { id: block.id, text: block.text, seen: block };
            }}
          />
        )}
        <IconButton icon="cross" name={texts.remove()} press={() => setAsking(true)} />
      </div>
      <Failure message={problem} />
      {isAsking && (
        <Question
          title={texts.removeTitle()}
          close={() => setAsking(false)}
          yes={texts.remove()}
          act={() => void run(() => view.replace(block.id, block, null))}
        >
          <p>{texts.removeDetail()}</p>
        </Question>
      )}
    </>
  );
}

/**
 * Each type passes Near an estimated height and a function that draws the content, so Near decides
 * when to call it. A new block type needs a case here, or nothing is drawn for it.
 */
function Content({ block, session }: Omit<BlockProps, "view">) {
  switch (block.type) {
    case "markdown":
      // Counts 22 for every 60 characters on top of a base of 40: a text of 600 characters is
      // estimated at 40 + 10 * 22 = 260. Line breaks are not considered.
      return (
        <Near height={40 + (block.text.length / 60) * 22}>
          {() => (
            <div class="prose">
              <Markdown text={block.text} />
            </div>
          )}
        </Near>
      );
    case "code":
      // The height is fixed, since the estimate doesn't look at how long the excerpt is.
      return (
        <>
          <h4>
            {block.label} <code>{block.path}</code>
          </h4>
          <Near height={116}>{() => <CodeExcerpt path={block.path} session={session} />}</Near>
        </>
      );
    // Grows with the number of nodes, whatever their arrangement: 10 nodes give 80 + 110 = 190.
    case "flow_diagram":
      return (
        <>
          {block.title !== "" && <h4>{block.title}</h4>}
          <Near height={80 + block.nodes.length * 11}>
            {() => <FlowDiagram block={block} session={session} />}
          </Near>
        </>
      );
    // Grows by 28 with each step: 5 steps give 40 + 140 = 180.
    case "sequence":
      return (
        <>
          {block.title !== "" && <h4>{block.title}</h4>}
          <Near height={40 + block.steps.length * 28}>{() => <SequenceDiagram block={block} />}</Near>
        </>
      );
  }
}
