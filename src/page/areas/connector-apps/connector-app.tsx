import { useEffect, useLayoutEffect, useRef, useState } from "preact/hooks";
import type { McpAppView } from "../../../shared/connectors/connector-records.ts";
import { errorMessage } from "../../../shared/text/error-message.ts";
import type { McpAppInstance } from "../../../shared/timeline/timeline-item.ts";
import { locale } from "../../language.ts";
import type { Session } from "../../store/session/session.ts";
import type { ToolItem } from "../../store/session/turn.ts";
import { useWorkbench } from "../../store/workbench.ts";
import { dropRest } from "../../ui/keyboard/drop-rest.ts";
import { appDialogue } from "./app-dialogue.ts";
import { guardKeyboard } from "./keyboard-guard.ts";
import { texts } from "./texts.ts";
import "./connector-apps.css";

const FIRST_HEIGHT = 120;
const MAX_HEIGHT = 640;
/** How many messages a view may send to the window itself in a second. */
const MOST_STRAYS = 50;

/** The view opened by a connector's tool, or the tool's text where views can't be shown. */
export default function ConnectorApp({ session, item }: { session: Session; item: ToolItem }) {
  const { host } = useWorkbench();
  const result = item.result.value;
  const app = result?.app;
  const sessionId = session.id.value;
  const [view, setView] = useState<McpAppView>();
  const [problem, setProblem] = useState("");
  useEffect(() => {
    if (!app || sessionId === null) return;
    const { instanceId } = app;
    if (instanceId === "") return setProblem(texts.isGone());
    let isGone = false;
    const close = ({ viewId }: McpAppView) =>
      // The view may already have ended with its session.
      void host.request("mcpApp/dispose", { sessionId, instanceId, viewId }).catch(() => undefined);
    const opening = host.request("mcpApp/read", { sessionId, instanceId });
    opening.then(
      (opened) => !isGone && setView(opened),
      (error) => !isGone && setProblem(errorMessage(error)),
    );
    return () => {
      isGone = true;
      opening.then(close, () => undefined);
    };
  }, [host, sessionId, app?.instanceId]);

  if (problem !== "") {
    return (
      <>
        <p class="app-note">{problem}</p>
        <pre class="output">{result?.output}</pre>
      </>
    );
  }
  if (!app || !view || sessionId === null) return null;
  return <AppFrame sessionId={sessionId} app={app} view={view} fail={setProblem} />;
}

interface FrameProps {
  sessionId: string;
  app: McpAppInstance;
  view: McpAppView;
  /** Shows this in place of the view. */
  fail: (problem: string) => void;
}

function AppFrame({ sessionId, app, view, fail }: FrameProps) {
  const { host } = useWorkbench();
  const frame = useRef<HTMLIFrameElement>(null);
  const [height, setHeight] = useState(FIRST_HEIGHT);
  const overload = () => {
    if (document.activeElement === frame.current) dropRest();
    fail(texts.overloaded());
  };
  // A layout effect, so that it listens before the frame loads: the frame's first message is sent only once.
  useLayoutEffect(() => {
    const place = { sessionId, instanceId: app.instanceId, viewId: view.viewId };
    const receive = appDialogue(view, {
      send: (message) => frame.current?.contentWindow?.postMessage(message, view.sandboxOrigin),
      callTool: (callId, name, args) =>
        host.request("mcpApp/callTool", { ...place, callId, name, arguments: args }),
      cancelTool: (callId) =>
        void host.request("mcpApp/cancelTool", { ...place, callId }).catch(() => undefined),
      context: () => ({
        theme: document.documentElement.dataset.theme ?? "light",
        locale: locale(),
        displayMode: "inline",
        availableDisplayModes: ["inline"],
        platform: "desktop",
        containerDimensions: { width: frame.current?.clientWidth ?? 0, maxHeight: MAX_HEIGHT },
      }),
      resize: (wanted) => setHeight(Math.min(Math.max(Math.ceil(wanted), 1), MAX_HEIGHT)),
      unavailable: () => fail(texts.notIsolated()),
      overloaded: overload,
    });
    let since = 0;
    let strays = 0;
    const onMessage = (event: MessageEvent) => {
      const { source, origin, timeStamp } = event;
      const relay = frame.current?.contentWindow;
      if (!relay) return;
      if (source === relay && origin === view.sandboxOrigin) receive(event.data);
      // The relay limits what the view says to it. Messages past it are not read, but take the window's time too.
      if (!isInside(relay, source)) return;
      if (timeStamp - since > 1000) [since, strays] = [timeStamp, 0];
      if (++strays > MOST_STRAYS) overload();
    };
    window.addEventListener("message", onMessage);
    return () => window.removeEventListener("message", onMessage);
  }, [view]);
  useEffect(
    () => (frame.current ? guardKeyboard(frame.current, () => fail(texts.tookKeyboard())) : undefined),
    [],
  );
  return (
    <div>
      <iframe
        ref={frame}
        class="app-frame"
        title={texts.view(app.toolName)}
        src={view.sandboxUrl}
        style={{ height: `${height}px` }}
      />
    </div>
  );
}

/** Whether a message comes from a frame within this one, however deep, or from one that is gone already. */
function isInside(outer: Window, source: MessageEventSource | null): boolean {
  if (source === null) return true;
  if (!("parent" in source) || source === source.parent) return false;
  return source.parent === outer || isInside(outer, source.parent);
}
