/*
 * Shows a file's text in a whiteboard with highlighted lines, long files shortened at first.
 * CodeExcerpt fetches the text through the host and Code renders it; a problem with the request
 * takes the place of the code.
 */
import { useEffect, useState } from "preact/hooks";
import { filesAsOf, type Session } from "../../store/session/session.ts";
import { useWorkbench } from "../../store/workbench.ts";
import { languageOf } from "../../text/change-view.tsx";
import { CodeLine, useCodeLines } from "../../text/code.tsx";
import { Failure, useAction } from "../../ui/action.tsx";
import { texts } from "./texts.ts";

const SHOWN_AT_FIRST = 120;

/** The present content of a file, read again when the agent or an undo may have changed it. */
export function CodeExcerpt({ path, session }: { path: string; session: Session }) {
  const { host } = useWorkbench();
  const { run, problem } = useAction();
  const [code, setCode] = useState("");
  // Not used in the request itself, but as a dependency of the effect: when this value changes,
  // the file is read again.
  const asOf = filesAsOf(session);
  useEffect(() => {
    // Peeking takes the id without subscribing to it.
    const sessionId = session.id.peek() ?? "";
    void run(async () => setCode((await host.request("app/whiteboard/readCode", { sessionId, path })).text));
  }, [host, session, path, asOf]);
  return problem ? <Failure message={problem} /> : <Code code={code} path={path} />;
}

function Code({ code, path }: { code: string; path: string }) {
  // Kept when the text is read again while the component stays mounted, so an opened file doesn't
  // fold up.
  const [isWhole, setWhole] = useState(false);
  // One final line break is removed, since it would otherwise count as an empty last line.
  const lines = useCodeLines(code.replace(/\n$/, ""), languageOf(path));
  // Of 300 lines the first 120 are shown and the button offers the other 180; up to 120 there is
  // no button.
  const shown = isWhole ? lines : lines.slice(0, SHOWN_AT_FIRST);
  return (
    <pre class="excerpt">
      {shown.map((runs, index) => (
        <div key={index}>
          <CodeLine runs={runs} />
          {"\n"}
        </div>
      ))}
      {shown.length < lines.length && (
        <button type="button" class="button" onClick={() => setWhole(true)}>
          {texts.moreLines(lines.length - shown.length)}
        </button>
      )}
    </pre>
  );
}
