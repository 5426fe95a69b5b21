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
  session.on("Target.attachedToTarget", ({ sessionId, targetInfo, waitingForDebugger }) => {
    const child = connection.session(sessionId);
    if (targetInfo.type === "iframe") prepareFrames(connection, child, prepare);
    // A frame that waits answers nothing before it runs, so nothing here is waited for.
    if (waitingForDebugger) child.tell("Runtime.runIfWaitingForDebugger");
  });
  prepare(session);
  session.tell("Target.setAutoAttach", FRAMES);
}

// Workers wait whether they are wanted or not, and one that is left out would wait for good. Windows must not: a page
// that opens one would hang.
const FRAMES: Protocol.Target.SetAutoAttachRequest = {
  autoAttach: true,
  waitForDebuggerOnStart: true,
  flatten: true,
  filter: [{ type: "iframe" }, { type: "worker" }, { type: "worklet" }, { exclude: true }],
};

/**
 * Runs in every page. What only another program could open, as "mailto:", is never fetched, so the rules are not asked
 * about it: the engine would start that program, or put an error page in the place of this one.
 */
export function refuseOtherSchemes(): void {
  const { navigation } = globalThis as unknown as {
    navigation: { addEventListener(name: "navigate", listener: (event: NavigateEvent) => void): void };
  };
  navigation.addEventListener("navigate", (event) => {
    const known = /^(https?|about|blob|data|file|javascript):/.test(event.destination.url);
    if (!known && event.cancelable) event.preventDefault();
  });
}

interface NavigateEvent {
  readonly cancelable: boolean;
  readonly destination: { readonly url: string };
  preventDefault(): void;
}

interface DocumentRequest {
  url: string;
  frameId: string;
  redirect: boolean;
}

/** Asks about every document that the session's frames are about to fetch. */
export function guardDocuments(session: Session, allow: (request: DocumentRequest) => boolean): void {
  session.on("Fetch.requestPaused", (paused) => {
    const { requestId, request, frameId, redirectedRequestId } = paused;
    const isAnswer = "responseStatusCode" in paused || "responseErrorReason" in paused;
    const elsewhere = isAnswer ? otherProgram(paused) : undefined;
    const url = elsewhere ?? request.url + (request.urlFragment ?? "");
    const redirect = elsewhere !== undefined || redirectedRequestId !== undefined;
    // What is answered was asked about when it went out.
    let allowed = isAnswer && elsewhere === undefined;
    try {
      allowed ||= allow({ url, frameId, redirect }) && elsewhere === undefined;
    } catch (error) {
      console.error("[shell] the navigation rules failed:", error);
    }
    if (allowed) session.tell("Fetch.continueRequest", { requestId });
    else session.tell("Fetch.failRequest", { requestId, errorReason: "Aborted" });
  });
  // The engine would ask for a name and password over the whole window, also for a page that nobody sees.
  session.on("Fetch.authRequired", ({ requestId }) => {
    session.tell("Fetch.continueWithAuth", { requestId, authChallengeResponse: { response: "CancelAuth" } });
  });
  const patterns = (["Request", "Response"] as const).map((requestStage) => {
    return { resourceType: "Document", requestStage } as const;
  });
  session.tell("Fetch.enable", { patterns, handleAuthRequests: true });
}

/** Where a redirect leads that no request follows: the engine would start another program for it, unasked. */
function otherProgram({
  request,
  responseHeaders = [],
}: Protocol.Fetch.RequestPausedEvent): string | undefined {
  const address = responseHeaders.find(({ name }) => name.toLowerCase() === "location")?.value;
  if (address === undefined || !URL.canParse(address, request.url)) return undefined;
  const { protocol, href } = new URL(address, request.url);
  return /^https?:$/.test(protocol) ? undefined : href;
}
