/*
 * Shows the session's open document in a sandboxed frame and keeps it current while the agent
 * works. The panel picks the path, and OpenDocument switches between the frame and an explanation
 * of why the document was refused. Frame asks the host for two things at once, a sandbox address
 * and the document's bytes, and passes the bytes on after the viewer has reported that it is
 * ready. Later reads send the last known revision, so an unchanged document is not shown again.
 * Whatever goes wrong ends in the refuse callback, and a retry mounts a new frame.
 */
import { useSignalEffect } from "@preact/signals";
import { useEffect, useRef, useState } from "preact/hooks";
import { documentKind } from "../../../shared/documents/documents.ts";
import type { FromViewer, ToViewer, ViewerLook } from "../../../shared/documents/viewer-messages.ts";
import { getLanguage } from "../../../shared/language/ui-language.ts";
import { filesAsOf, type Session } from "../../store/session/session.ts";
import { useWorkbench } from "../../store/workbench.ts";
import { Icon } from "../../ui/icons.tsx";
import { type Refusal, texts } from "./texts.ts";
import "./preview.css";

/** A document that blocks its frame for longer will not finish. */
const MOST_PATIENCE_MS = 30_000;
/**
 * Time between two reads during a run. Most of the cost is avoided by the revision: an "unchanged"
 * answer ends the read at once.
 */
const LOOK_WHILE_RUNNING_MS = 3000;

/** The document that is open beside the conversation. */
export default function PreviewPanel({ session }: { session: Session }) {
  const { layout } = useWorkbench();
  useEffect(
    () => () => {
      // Closing the panel closes the document; switching to another tab keeps it.
      if (layout.panel.peek() === null) session.document.value = null;
    },
    [layout, session],
  );
  const path = session.document.value;
  // The key mounts a new component for each path, so a refusal or an attempt of the former
  // document does not carry over.
  return path === null ? null : <OpenDocument key={path} session={session} path={path} />;
}

function OpenDocument({ session, path }: { session: Session; path: string }) {
  const [attempt, setAttempt] = useState(0);
  const [refusal, setRefusal] = useState<Refusal>();
  // Splits at both kinds of separator: "C:\work\plan.docx" and "/work/plan.docx" both give
  // "plan.docx".
  const name = path.split(/[/\\]/).at(-1) ?? path;
  // Raising the attempt changes the key of Frame, which discards the old frame with its timers and
  // its revision and starts from nothing.
  const retry = () => {
    setRefusal(undefined);
    setAttempt(attempt + 1);
  };
  // Runs again when a signal changes, not when a refusal is set. A document that fails again is
  // therefore not retried in a loop but waits for the next change of status or files.
  useSignalEffect(() => {
    // The agent's run or an undo may have repaired the document.
    filesAsOf(session);
    if (session.status.value !== "running" && refusal) retry();
  });
  if (!refusal) return <Frame key={attempt} session={session} path={path} name={name} refuse={setRefusal} />;
  return (
    <div class="preview">
      <div class="preview-bar">
        <Icon name="document" />
        <b class="cut">{name}</b>
      </div>
      <div class="refused" role="alert">
        <b>{texts.refused()}</b>
        <p>{texts.reason(refusal)}</p>
        <button type="button" class="button quiet" onClick={retry}>
          {texts.tryAgain()}
        </button>
      </div>
    </div>
  );
}

interface FrameProps {
  session: Session;
  path: string;
  name: string;
  refuse: (refusal: Refusal) => void;
}

/** The document viewer in an isolated frame, with the data that it gets. */
function Frame({ session, path, name, refuse }: FrameProps) {
  const { host } = useWorkbench();
  const [address, setAddress] = useState("");
  const frame = useRef<HTMLIFrameElement>(null);
  const isRunning = session.status.value === "running";
  const asOf = filesAsOf(session);
  // Connects the two effects below: the first one puts the real read here, the second one and the
  // viewer's focus message call it. Effects run in their order in the code, so the first must stay
  // first.
  const read = useRef(async () => {});

  useEffect(() => {
    let id = "";
    let isGone = false;
    // The revision last taken from the host; undefined asks for the document in full.
    let revision: string | undefined;
    let patience: ReturnType<typeof setTimeout> | undefined;
    let ready = () => {};
    const isReady = new Promise<void>((done) => {
      ready = done;
    });
    const post = (message: ToViewer, transfer: ArrayBuffer[] = []) =>
      // The sandboxed frame has no origin that could be named here.
      frame.current?.contentWindow?.postMessage(message, "*", transfer);
    // One read, from the request to the viewer. The component may be gone after each wait, so
    // isGone is checked again before anything is shown or refused.
    const give = async () => {
      const sessionId = session.id.peek() ?? "";
      const answer = await host.request("app/documents/read", {
        ...{ sessionId, path },
        ...(revision !== undefined && { revision }),
      });
      if (isGone || answer.status === "unchanged") return;
      if (answer.status === "error") return refuse(answer.code);
      const bytes = host.takeBytes(answer.bytesId);
      if (!bytes) return refuse("read-failed");
      // Noted only once the bytes are here; otherwise a failed read would make the next one answer
      // "unchanged" with nothing on display.
      revision = answer.revision;
      // Messages sent before the viewer listens would be lost. After the first "ready" this wait
      // is over at once.
      await isReady;
      if (isGone) return;
      clearTimeout(patience);
      patience = setTimeout(() => refuse("silent"), MOST_PATIENCE_MS);
      // The buffer is transferred, not copied, so it is empty on this side afterwards and cannot
      // be posted a second time.
      post({ type: "show", name: answer.name, kind: answer.kind, bytes, look: currentLook() }, [bytes]);
    };
    const hear = ({ data, source }: MessageEvent<FromViewer>) => {
      // The sender's window is compared because a sandboxed frame has no usable origin; messages
      // of other windows are ignored.
      if (!frame.current || source !== frame.current.contentWindow) return;
      if (data.type === "key") {
        // Key presses inside the frame do not reach this page. Repeating them on the iframe
        // element lets them bubble to the page's own shortcuts.
        const press = new KeyboardEvent("keydown", { ...data.press, bubbles: true, cancelable: true });
        frame.current.dispatchEvent(press);
        return;
      }
      // The page around the viewer doesn't hear this itself.
      if (data.type === "focus") return void read.current();
      if (data.type === "ready") {
        ready();
        // The kind is derived from the path, so the viewer can get ready before the bytes arrive.
        const kind = documentKind(path);
        if (kind) post({ type: "prepare", kind, look: currentLook() });
      } else clearTimeout(patience);
      // The viewer has answered, so the timer was stopped just above. Only a password gets its own
      // refusal; other reasons count as an invalid format.
      if (data.type === "failed") refuse(data.reason === "password" ? "password" : "invalid-format");
    };
    const fail = (error: unknown) => {
      console.error(error);
      if (!isGone) refuse("read-failed");
    };
    const look = new MutationObserver(() => post({ type: "look", look: currentLook() }));
    look.observe(document.documentElement, { attributeFilter: ["data-theme", "lang"] });
    window.addEventListener("message", hear);
    // Load the frame while the document is being read.
    host.request("app/documents/sandbox").then((sandbox) => {
      // If the component went away during the request, its cleanup had no id to release, so that
      // happens here.
      id = sandbox.id;
      if (isGone) void host.request("app/documents/release", { id });
      else setAddress(sandbox.url);
    }, fail);
    // Reads form a chain and never overlap: a focus during a slow read waits for it and then asks
    // with the new revision. The catch keeps one failure from blocking later reads.
    let reading = give().catch(fail);
    read.current = () => {
      reading = reading.then(give).catch(fail);
      return reading;
    };
    return () => {
      isGone = true;
      clearTimeout(patience);
      look.disconnect();
      window.removeEventListener("message", hear);
      if (id) void host.request("app/documents/release", { id });
    };
  }, [host, session, path, refuse]);

  useEffect(() => {
    const again = () => void read.current();
    window.addEventListener("focus", again);
    const timer = isRunning ? setInterval(again, LOOK_WHILE_RUNNING_MS) : undefined;
    // The run that has just ended, or an undo, may have changed the document.
    if (!isRunning) again();
    return () => {
      window.removeEventListener("focus", again);
      clearInterval(timer);
    };
  }, [isRunning, asOf]);

  // Until the address arrives there is no frame, but the effects above already run, so the
  // document is being read meanwhile.
  if (address === "") return null;
  return (
    <iframe class="preview" ref={frame} src={address} title={texts.frame(name)} sandbox="allow-scripts" />
  );
}

/**
 * The frame cannot see this page's styles, so the values are resolved here and sent with
 * "prepare", "show" and "look".
 */
function currentLook(): ViewerLook {
  const style = getComputedStyle(document.documentElement);
  return {
    language: getLanguage(),
    dark: document.documentElement.dataset.theme === "dark",
    accent: style.getPropertyValue("--accent"),
    font: style.getPropertyValue("--font-ui"),
  };
}
