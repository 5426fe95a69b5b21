/*
 * Joins the store, the access check and the code reader into one subsystem. The page's requests
 * and the agent's tools take the same path: check access, let the store change the board, with the
 * check repeated before its write, then announce the new revision. The keeper follows the life of
 * sessions and moves, copies or deletes their boards without an access check.
 */
import type { Subsystem } from "../../host/bridge/subsystem.ts";
import {
  type WhiteboardOwner,
  type WhiteboardToolHost,
  whiteboardTools,
} from "../../host/tools/whiteboard.ts";
import { t } from "../../shared/language/ui-language.ts";
import type { Requests } from "../../shared/protocol/requests.ts";
import { type WhiteboardDocument, WhiteboardError } from "../../shared/whiteboard/whiteboard-document.ts";
import type { Desktop } from "../desktop.ts";
import { readCodeExcerpt } from "./code-excerpt.ts";
import { type WhiteboardAccess, whiteboardAccess } from "./whiteboard-access.ts";
import { createWhiteboardStore, type WhiteboardStore } from "./whiteboard-store.ts";

type Changed = (board: WhiteboardDocument) => void;

/** Each session's board, on which the person and the agent draw. */
export function whiteboard({ host, tell }: Pick<Desktop, "host" | "tell">): Subsystem {
  const store = createWhiteboardStore();
  const authorize = whiteboardAccess((entry) => host.agent.isMemorySessionAccessible(entry));
  const changed: Changed = ({ sessionId, revision }) =>
    tell({ kind: "whiteboard-changed", sessionId, revision });
  return {
    requests: whiteboardRequests(store, authorize, changed),
    tools: whiteboardTools(createWhiteboardToolHost(store, authorize, changed)),
    keeper: {
      forget: (sessionId) => store.deleteWhiteboard(sessionId),
      prepare: (from, to) => store.copyWhiteboard(from, to),
      // A board already at the target stays as it is, and only the old one is deleted. Otherwise
      // the old one goes after its copy is written; a failed copy throws first and leaves it in
      // place. Without any board nothing is deleted.
      move(from, to) {
        const isThere = store.readWhiteboard(to).revision > 0;
        if (isThere || store.copyWhiteboard(from, to)) store.deleteWhiteboard(from);
      },
      copy: (from, to) => store.copyWhiteboard(from, to),
    },
  };
}

function createWhiteboardToolHost(
  store: WhiteboardStore,
  authorize: WhiteboardAccess,
  changed: Changed,
): WhiteboardToolHost {
  // Unlike the page's requests, a tool call names the folder it works in, which must be the
  // session's.
  const check = ({ sessionId, cwd }: WhiteboardOwner, signal: AbortSignal) => {
    if (signal.aborted) throw new WhiteboardError("cancelled");
    authorize(sessionId, cwd);
  };
  return {
    async read(owner, signal) {
      check(owner, signal);
      return { board: store.readWhiteboard(owner.sessionId) };
    },
    async apply({ expectedRevision, operations }, owner, signal) {
      check(owner, signal);
      const board = store.applyWhiteboardOperations(owner.sessionId, expectedRevision, operations, () =>
        check(owner, signal),
      );
      // Reached only after the write, so a refused change is never announced.
      changed(board);
      return { board };
    },
  };
}

function whiteboardRequests(store: WhiteboardStore, authorize: WhiteboardAccess, changed: Changed) {
  return {
    "app/whiteboard/read"({ sessionId }) {
      const id = sessionOf(sessionId);
      authorize(id);
      return { board: store.readWhiteboard(id) };
    },
    "app/whiteboard/save"({ sessionId, expectedRevision, title, blocks }) {
      const id = sessionOf(sessionId);
      authorize(id);
      // Checked before the store is touched and again under its lock.
      const board = store.saveWhiteboard(id, expectedRevision, { title, blocks }, () => authorize(id));
      changed(board);
      return { board };
    },
    "app/whiteboard/readCode"({ sessionId, path }) {
      const id = sessionOf(sessionId);
      const folder = authorize(id);
      const excerpt = readCodeExcerpt(folder, path);
      // The folder is compared too: if the session has moved or lost its right during the read,
      // the text isn't handed out.
      authorize(id, folder);
      return excerpt;
    },
  } satisfies Requests;
}

function sessionOf(value: unknown): string {
  if (typeof value === "string") return value;
  throw new Error(t("Solicitação de quadro inválida.", "Invalid whiteboard request."));
}
