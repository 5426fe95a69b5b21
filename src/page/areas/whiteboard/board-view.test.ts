/*
 * Checks how a board view saves when others write to the same board at the same time. A small host
 * keeps one board in memory and refuses a save that names an outdated revision. Through
 * meanwhile() a test slips in a foreign change just before the next save, so the view has to read
 * again and decide whether its own change still applies.
 */
import { expect, test } from "vitest";
import {
  emptyWhiteboard,
  type WhiteboardBlock,
  type WhiteboardDocument,
  WhiteboardError,
} from "../../../shared/whiteboard/whiteboard-document.ts";
import type { Host } from "../../host/bridge.ts";
import { createLayout } from "../../store/kept/layout.ts";
import { newSession } from "../../store/session/session.ts";
import { boardView } from "./board-view.ts";

const note = (id: string, text: string): WhiteboardBlock => ({ id, type: "markdown", text });

/** A host that stores the board; `others` change it right before the page's next save. */
async function open(...blocks: WhiteboardBlock[]) {
  let board: WhiteboardDocument = { ...emptyWhiteboard("s"), revision: 1, blocks };
  let others: WhiteboardBlock[] | undefined;
  // Each write raises the revision by one, whoever makes it, so that a save prepared before it no
  // longer matches.
  const write = (next: WhiteboardBlock[]) => {
    board = { ...board, revision: board.revision + 1, blocks: next };
    return { board };
  };
  const request = async (method: string, params: { expectedRevision: number; blocks: WhiteboardBlock[] }) => {
    if (method === "app/whiteboard/read") return { board };
    // Comes before the revision check on purpose: the view has sent revision 1, the foreign write
    // makes it 2, and the save is refused.
    if (others) write(others);
    // Cleared so that the change happens once and the view's second attempt can go through.
    others = undefined;
    if (params.expectedRevision !== board.revision) throw new WhiteboardError("conflict");
    return write(params.blocks);
  };
  const view = boardView(
    { request } as unknown as Host,
    newSession("s", "s", "/shop"),
    createLayout(undefined, undefined),
  );
  // Replacing fails with a conflict while no board has been read, so the view is filled before a
  // test gets it.
  await view.read();
  const meanwhile = (...next: WhiteboardBlock[]) => {
    others = next;
  };
  return { view, meanwhile, blocks: () => board.blocks };
}

test("what others change elsewhere on the board stays, and is marked", async () => {
  const [seen, other] = [note("a", "old"), note("b", "theirs")];
  const { view, meanwhile, blocks } = await open(seen, other);
  // Held on to until the end of the test, to show that later changes don't alter a block already
  // handed out.
  const drawn = view.board.value?.blocks[0];
  meanwhile(seen, note("b", "changed"), note("c", "more"));
  await view.replace("a", seen, note("a", "mine"));
  expect(blocks()).toEqual([note("a", "mine"), note("b", "changed"), note("c", "more")]);
  // Null removes the block. Nobody interferes this time, so three blocks become two.
  await view.replace("c", note("c", "more"), null);
  expect(blocks().length).toBe(2);
  meanwhile(note("a", "mine"), note("b", "again"));
  // No block has this id yet, which matches the undefined passed as seen; the note is added at the
  // end.
  await view.replace("new", undefined, note("new", "n"));
  expect(blocks().map(({ id }) => id)).toEqual(["a", "b", "new"]);
  expect(drawn).toEqual(seen);
});

test("who writes into the same block is not written over", async () => {
  const seen = note("a", "old");
  const { view, meanwhile, blocks } = await open(seen);
  meanwhile(note("a", "theirs"));
  // The first save is refused, and reading again brings in the other text. The block then differs
  // from the one seen, so the view gives up instead of trying once more.
  await expect(view.replace("a", seen, note("a", "mine"))).rejects.toThrow("O quadro mudou");
  expect(blocks()).toEqual([note("a", "theirs")]);
  expect([...view.fresh.value]).toEqual(["a"]);
  // With the other version given as the one seen, the same replacement is accepted.
  await view.replace("a", note("a", "theirs"), note("a", "both"));
  expect(blocks()).toEqual([note("a", "both")]);
});
