import type { Protocol } from "devtools-protocol";
import type { Connection, Session } from "../engine/connection.ts";

/**
 * Calls `prepare` for the view's own session and for every frame of another site, which is a target of its own:
 * before it loads anything, at any depth.
 */
export function prepareFrames(
  connection: Connection,
  session: Session,
  prepare: (session: Session) => void,
): void {
  session.on("Target.attachedToTarget", ({ sessionId, waitingForDebugger }) => {
    const frame = connection.session(sessionId);
    prepareFrames(connection, frame, prepare);
    // A frame that waits answers nothing before it runs, so nothing here is waited for.
    if (waitingForDebugger) frame.tell("Runtime.runIfWaitingForDebugger");
  });
  prepare(session);
  session.tell("Target.setAutoAttach", FRAMES);
}

// Other targets must not wait: a page that opens a window would hang for good.
const FRAMES: Protocol.Target.SetAutoAttachRequest = {
  autoAttach: true,
  waitForDebuggerOnStart: true,
  flatten: true,
  filter: [{ type: "iframe" }, { exclude: true }],
};

export interface DocumentRequest {
  url: string;
  frameId: string;
  redirect: boolean;
}

/** Asks about every document that the session's frames are about to fetch. */
export function guardDocuments(session: Session, allow: (request: DocumentRequest) => boolean): void {
  session.on("Fetch.requestPaused", ({ requestId, request, frameId, redirectedRequestId }) => {
    const url = request.url + (request.urlFragment ?? "");
    let allowed = false;
    try {
      allowed = allow({ url, frameId, redirect: redirectedRequestId !== undefined });
    } catch (error) {
      console.error("[shell] the navigation rules failed:", error);
    }
    if (allowed) session.tell("Fetch.continueRequest", { requestId });
    else session.tell("Fetch.failRequest", { requestId, errorReason: "Aborted" });
  });
  session.tell("Fetch.enable", { patterns: [{ resourceType: "Document" }] });
}
