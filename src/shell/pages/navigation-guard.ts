import type { Protocol } from "devtools-protocol";
import type { Connection, Session } from "../engine/connection.ts";
import type { PageDocument, PageEvent, PageWindow } from "../frame/surrounding.ts";

declare const window: PageWindow;
declare const document: PageDocument;
declare const frameElement: { dispatchEvent(event: Event): boolean } | null;
declare const dispatchEvent: (event: Event) => boolean;
declare const HTMLElement: { prototype: { click(): void } };
declare const HTMLFormElement: { prototype: { submit(): void } };

/**
 * Calls `prepare` for the view's session and for every frame of another site at any depth, before it loads anything.
 * Each such frame is a separate target.
 */
export function prepareFrames(
  connection: Connection,
  session: Session,
  prepare: (session: Session) => void,
): void {
  session.on("Target.attachedToTarget", ({ sessionId, targetInfo, waitingForDebugger }) => {
    const child = connection.session(sessionId);
    if (targetInfo.type === "iframe") prepareFrames(connection, child, prepare);
    // A paused frame answers no commands until it runs, so no answers are awaited here.
    if (waitingForDebugger) child.tell("Runtime.runIfWaitingForDebugger");
  });
  prepare(session);
  session.tell("Target.setAutoAttach", FRAMES);
}

// Workers pause at their start even if they aren't listed here, and would then never run. Windows must be excluded: a
// page that opens one would hang.
const FRAMES: Protocol.Target.SetAutoAttachRequest = {
  autoAttach: true,
  waitForDebuggerOnStart: true,
  flatten: true,
  filter: [{ type: "iframe" }, { type: "worker" }, { type: "worklet" }, { exclude: true }],
};

/** The host of an address, with its port; "" if it has none. */
export const hostOf = (address: string): string => (URL.canParse(address) ? new URL(address).host : "");

/**
 * Runs in every page. Addresses for other programs, such as "mailto:", are never fetched, so the rules aren't asked
 * about them, and the engine would start the program or replace the page with an error. Links that only save a file
 * aren't fetched either: the engine drops them silently, so they are reported. A page can make up addresses of some
 * megabytes, which the engine sends to the host with each change of the page's history.
 */
export function refuseOtherSchemes(reporter: string): void {
  const longest = 16_384;
  const surrounding = globalThis as unknown as Record<string, (message: string) => void>;
  const { navigation } = globalThis as unknown as {
    navigation: { addEventListener(name: "navigate", listener: (event: NavigateEvent) => void): void };
  };
  navigation.addEventListener("navigate", (event) => {
    const { url, sameDocument } = event.destination;
    const known = /^(https?|about|blob|data|file|javascript):/.test(url);
    // A frame's whole document may be in its address.
    const tooLong = url.length > longest && (sameDocument || window === window.top);
    const isFile = typeof event.downloadRequest === "string";
    if (isFile) surrounding[reporter]?.('[["download"]]');
    if ((!known || isFile || tooLong) && event.cancelable) event.preventDefault();
  });
  let toldAt = Number.NEGATIVE_INFINITY;
  window.addEventListener("print-refused", ({ timeStamp }) => {
    // A page can ask without end.
    if (timeStamp - toldAt < 1000) return;
    toldAt = timeStamp;
    surrounding[reporter]?.('[["print"]]');
  });
}

/** Runs in a tab's pages, among their own scripts. The engine prints nothing there, and doesn't say so. */
export function refusePrinting(): void {
  const print = () => {
    const refused = new Event("print-refused", { bubbles: true });
    // Sites often write what they print into an empty frame, which then hears nothing itself.
    if (frameElement) frameElement.dispatchEvent(refused);
    else dispatchEvent(refused);
  };
  Object.assign(window, { print });
}

/**
 * Runs in a tab's pages, among their own scripts. They can't open windows, but the engine may have fetched a new window's
 * address before it closes it. So what would answer there answers here: a form is sent once, and a link that works only
 * once still does.
 */
export function answerHere(): void {
  // A frame may be allowed to open windows, but not to leave its place.
  if (window !== window.top) return;
  type Aimed = Partial<Record<"localName" | "name" | "target" | "formTarget", unknown>>;
  type Inner = PageDocument & { readonly defaultView?: { readonly name: string } | null };
  type Holder = Partial<Record<"shadowRoot" | "contentDocument", Inner | null>>;
  const all = (selector: string, root = document) =>
    [...root.querySelectorAll(selector)] as (Aimed & Holder)[];
  /** A frame may also stand in a component or in another frame, and a script may have named it. */
  const hasFrame = (wanted: string, root?: PageDocument): boolean =>
    all("*", root).some(({ localName, name, shadowRoot, contentDocument }) => {
      if (name === wanted && (localName === "iframe" || localName === "frame")) return true;
      if (contentDocument?.defaultView?.name === wanted) return true;
      const inner = shadowRoot ?? contentDocument;
      return inner ? hasFrame(wanted, inner) : false;
    });
  // Any other name stands for a new window.
  const isHere = (name: string) =>
    /^(?:|_self|_parent|_top)$/i.test(name) || (!name.startsWith("_") && hasFrame(name));
  const stay = (elements: readonly unknown[]) => {
    // The browser keeps this list: a search at each click that a script makes would take seconds on a large page.
    const bases = document.getElementsByTagName("base") as Iterable<Aimed>;
    for (const element of [...(elements as Aimed[]), ...bases]) {
      const kind = String(element.localName);
      const isButton = /^(?:button|input)$/.test(kind);
      // Anything else, the window too, may have a property of this name that is the page's own.
      if (!isButton && !/^(?:a|area|base|form)$/.test(kind)) continue;
      const field = isButton ? "formTarget" : "target";
      const name = element[field];
      if (typeof name === "string" && !isHere(name)) element[field] = "_self";
    }
  };
  for (const name of ["click", "submit"]) {
    // Again at the end, since the page's own listeners may only now have named a new window.
    for (const isFirst of [true, false]) {
      window.addEventListener(name, (event: PageEvent) => stay(event.composedPath()), isFirst);
    }
  }
  // The window hears of neither a form that a script sends nor a link that is in no document.
  const staying = (act: () => void) =>
    new Proxy(act, {
      apply(_act, element, given) {
        stay([element]);
        Reflect.apply(act, element, given);
      },
    });
  HTMLFormElement.prototype.submit = staying(HTMLFormElement.prototype.submit);
  HTMLElement.prototype.click = staying(HTMLElement.prototype.click);
}

interface NavigateEvent {
  readonly cancelable: boolean;
  readonly destination: { readonly url: string; readonly sameDocument: boolean };
  /** The name under which the file would be saved. */
  readonly downloadRequest?: string | null;
  preventDefault(): void;
}

interface DocumentRequest {
  url: string;
  frameId: string;
  redirect: boolean;
  /** The request sends a form. */
  sends: boolean;
}

export interface Credentials {
  username: string;
  password: string;
}

interface DocumentRules {
  allow(request: DocumentRequest): Promise<boolean>;
  login(site: string, frameId: string): Credentials | undefined;
  refusedFile(): void;
}

/** Asks the rules about every document that the session's frames are about to fetch. */
export function guardDocuments(session: Session, { allow, login, refusedFile }: DocumentRules): void {
  session.on("Fetch.requestPaused", async (paused) => {
    const { requestId, request, frameId, redirectedRequestId } = paused;
    const isAnswer = "responseStatusCode" in paused || "responseErrorReason" in paused;
    const elsewhere = isAnswer ? otherProgram(paused) : undefined;
    const url = elsewhere ?? request.url + (request.urlFragment ?? "");
    const redirect = elsewhere !== undefined || redirectedRequestId !== undefined;
    // A response was already allowed when its request was sent.
    let allowed = isAnswer && elsewhere === undefined;
    try {
      const sends = request.method === "POST";
      allowed ||= (await allow({ url, frameId, redirect, sends })) && elsewhere === undefined;
    } catch (error) {
      console.error("[shell] the navigation rules failed:", error);
    }
    if (isAnswer && allowed && isFile(paused)) refusedFile();
    if (allowed) session.tell("Fetch.continueRequest", { requestId });
    else session.tell("Fetch.failRequest", { requestId, errorReason: "Aborted" });
  });
  // The engine would ask for a name and password over the whole window, even for a page that isn't visible.
  session.on("Fetch.authRequired", ({ requestId, frameId, authChallenge: { source, origin } }) => {
    const known = source === "Proxy" ? undefined : login(new URL(origin).host, frameId);
    const response = known ? "ProvideCredentials" : "CancelAuth";
    session.tell("Fetch.continueWithAuth", { requestId, authChallengeResponse: { response, ...known } });
  });
  const patterns = (["Request", "Response"] as const).map((requestStage) => {
    return { resourceType: "Document", requestStage } as const;
  });
  session.tell("Fetch.enable", { patterns, handleAuthRequests: true });
}

/** Whether a browser would save this response instead of showing it. */
function isFile({ responseStatusCode, responseHeaders = [] }: Protocol.Fetch.RequestPausedEvent): boolean {
  const read = (wanted: string) =>
    responseHeaders.find(({ name }) => name.toLowerCase() === wanted)?.value.toLowerCase() ?? "";
  const isShown = /^($|text\/|image\/|audio\/|video\/|multipart\/|application\/(.*(xml|json|script)|pdf))/;
  const isSaved = read("content-disposition").startsWith("attachment") || !isShown.test(read("content-type"));
  return responseStatusCode === 200 && isSaved;
}

/** The target of a redirect to another program. The engine would start that program without asking. */
function otherProgram({
  request,
  responseHeaders = [],
}: Protocol.Fetch.RequestPausedEvent): string | undefined {
  const address = responseHeaders.find(({ name }) => name.toLowerCase() === "location")?.value;
  if (address === undefined || !URL.canParse(address, request.url)) return undefined;
  const { protocol, href } = new URL(address, request.url);
  return /^https?:$/.test(protocol) ? undefined : href;
}
