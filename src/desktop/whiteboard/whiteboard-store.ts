/*
 * Keeps boards as JSON files and lets a change through only from the revision it was based on.
 * Saving and applying operations differ just in the edit they hand to `update`, which locks the
 * file, reads it, compares revisions, edits, asks for permission and writes. Reading checks the
 * stored board in full, so damage shows up as an error before any edit could replace it.
 */
import { createHash } from "node:crypto";
import { lstatSync, rmSync } from "node:fs";
import { join } from "node:path";
import { readJsonResult, withJsonFileLock, writeJson } from "../../host/state/json-file.ts";
import { ensureDir, storeRoot, writeFailure } from "../../host/state/state-directory.ts";
import {
  applyWhiteboardOperations,
  emptyWhiteboard,
  parseWhiteboardContent,
  parseWhiteboardDocument,
  parseWhiteboardOperations,
  parseWhiteboardRevision,
  parseWhiteboardSessionId,
  type WhiteboardDocument,
  WhiteboardError,
} from "../../shared/whiteboard/whiteboard-document.ts";

/** Throws when the change must not be written. */
type Authorize = () => unknown;

export type WhiteboardStore = ReturnType<typeof createWhiteboardStore>;

/**
 * The boards of all sessions, each in a file. A change names the revision that its author saw, and is refused when
 * the board has changed since. A board that can't be understood is never written over.
 */
export function createWhiteboardStore({
  root = storeRoot,
  now = Date.now,
}: {
  root?: () => string;
  now?: () => number;
} = {}) {
  // The hash gives each session a file name of fixed length without path separators. lstat doesn't
  // follow links, so a link in place of the folder or the file is refused as corrupt, while a
  // missing one passes.
  function locate(sessionId: string): string {
    const name = createHash("sha256").update(parseWhiteboardSessionId(sessionId)).digest("hex");
    const folder = join(root(), "whiteboards");
    const isOther = (path: string, kind: "isDirectory" | "isFile") =>
      lstatSync(path, { throwIfNoEntry: false })?.[kind]() === false;
    if (isOther(folder, "isDirectory")) throw new WhiteboardError("corrupt");
    const file = join(ensureDir(folder), `${name}.json`);
    if (isOther(file, "isFile")) throw new WhiteboardError("corrupt");
    return file;
  }

  function read(sessionId: string): { board: WhiteboardDocument; version: string | null } {
    const result = readJsonResult(locate(sessionId));
    // No file means an empty board at revision 0, so a first change has to name revision 0.
    if (result.status === "missing") return { board: emptyWhiteboard(sessionId), version: null };
    if (result.status === "corrupt") throw new WhiteboardError("corrupt");
    const board = storedBoard(result.value);
    // Also catches a board that failed to parse, as `undefined` has no session id to match.
    if (board?.sessionId !== sessionId) throw new WhiteboardError("corrupt");
    return { board, version: result.version };
  }

  function update(
    sessionId: string,
    revision: unknown,
    edit: (board: WhiteboardDocument) => WhiteboardDocument,
    authorize: Authorize = () => {},
  ): WhiteboardDocument {
    const expected = parseWhiteboardRevision(revision);
    return withJsonFileLock<WhiteboardDocument>(locate(sessionId), () => {
      // Read under the lock, so that no other holder of it can write between the comparison and
      // the write.
      const { board, version } = read(sessionId);
      if (board.revision !== expected) throw new WhiteboardError("conflict");
      const next = edit(board);
      // The last step before the write: if the right was lost meanwhile, this throws and the file
      // stays as it was.
      authorize();
      if (!writeJson(locate(sessionId), next, version)) throw notSaved();
      return next;
    });
  }

  return {
    readWhiteboard: (sessionId: string): WhiteboardDocument => read(sessionId).board,

    saveWhiteboard(sessionId: string, revision: unknown, content: unknown, authorize?: Authorize) {
      // Parsed before the lock is taken, so malformed content fails without touching the file.
      const wanted = parseWhiteboardContent(content);
      const edit = (board: WhiteboardDocument) =>
        parseWhiteboardDocument({ ...board, ...wanted, revision: board.revision + 1, updatedAt: now() });
      return update(sessionId, revision, edit, authorize);
    },

    applyWhiteboardOperations(
      sessionId: string,
      revision: unknown,
      operations: unknown,
      authorize?: Authorize,
    ) {
      const wanted = parseWhiteboardOperations(operations);
      const edit = (board: WhiteboardDocument) => applyWhiteboardOperations(board, wanted, now());
      return update(sessionId, revision, edit, authorize);
    },

    deleteWhiteboard(sessionId: string): void {
      // The content isn't read, so a damaged board can be deleted too. A missing file is no error.
      withJsonFileLock<void>(locate(sessionId), () => rmSync(locate(sessionId), { force: true }));
    },

    /**
     * Gives another session a copy of the board, at the revision that its agent knows. Answers whether there is a
     * board.
     */
    copyWhiteboard(from: string, to: string): boolean {
      const { board } = read(from);
      // Revision 0 means that nothing was ever drawn, so no file is made for the other session.
      if (board.revision === 0) return false;
      if (!writeJson(locate(to), { ...board, sessionId: to }, null)) throw notSaved();
      return true;
    },
  };
}

const notSaved = () =>
  new WhiteboardError("storage", writeFailure(new WhiteboardError("storage").message).message);

function storedBoard(value: unknown): WhiteboardDocument | undefined {
  try {
    return parseWhiteboardDocument(value);
  } catch {
    return undefined;
  }
}
