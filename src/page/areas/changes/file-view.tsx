import { useEffect, useState } from "preact/hooks";
import type { CommitScope, CommitSelectionItem } from "../../../shared/git/commit-selection.ts";
import { errorMessage } from "../../../shared/text/error-message.ts";
import type { ToolDiffDetail } from "../../../shared/timeline/timeline-item.ts";
import { useWorkbench } from "../../store/workbench.ts";
import { ChangedLines, ChangeView, languageOf } from "../../text/change-view.tsx";
import { useCodeLines } from "../../text/code.tsx";
import { Failure } from "../../ui/action.tsx";
import { readPatch } from "./patch.ts";
import { texts } from "./texts.ts";

/** What is read for a file, as long as it is the one in sight. `key` names all that the answer depends on. */
function useRead<Result>(key: string, read: () => Promise<Result>): { result?: Result; problem?: string } {
  const [state, setState] = useState<{ result?: Result; problem?: string }>({});
  useEffect(() => {
    let isCurrent = true;
    read().then(
      (result) => isCurrent && setState({ result }),
      // What was read before still says something.
      (error) => isCurrent && setState((before) => ({ ...before, problem: errorMessage(error) })),
    );
    return () => {
      isCurrent = false;
    };
  }, [key]);
  return state;
}

interface SelectedFileProps {
  dir: string;
  /** Looks for the changes again. */
  refresh: () => Promise<void>;
  scope: CommitScope;
  item: CommitSelectionItem;
}

/** What a commit of this file would change. */
export function SelectedFile({ dir, refresh, scope, item }: SelectedFileProps) {
  const { host } = useWorkbench();
  const { result, problem } = useRead(`${scope.snapshot} ${item.source} ${item.path}`, () =>
    host.request("app/git/preview", { dir, snapshot: scope.snapshot, selection: [item] }),
  );
  useEffect(() => {
    // Mostly the agent has gone on writing.
    if (problem) void refresh();
  }, [problem, refresh]);
  if (!result) return <Failure message={problem ?? null} />;
  return (
    <>
      <PatchView patch={result.patch} path={item.path} />
      {result.truncated && <p class="line dim">{texts.cut()}</p>}
    </>
  );
}

function PatchView({ patch, path }: { patch: string; path: string }) {
  const { lines, before, after, place, isBinary } = readPatch(patch);
  const language = languageOf(path);
  const old = useCodeLines(before, language);
  const now = useCodeLines(after, language);
  if (lines.length === 0) return <p class="line dim">{isBinary ? texts.binary() : texts.sameText()}</p>;
  return (
    <ChangedLines
      lines={lines}
      runsOf={(line) => (line.kind === "removed" ? old : now)[place.get(line) ?? -1]}
    />
  );
}

interface ComparedFileProps {
  name: string;
  /** Answers null when there is nothing to compare. */
  read: () => Promise<ToolDiffDetail | null>;
}

export function ComparedFile({ name, read }: ComparedFileProps) {
  const { result, problem } = useRead(name, read);
  if (problem) return <Failure message={problem} />;
  if (result === undefined) return null;
  return result ? <ChangeView detail={result} /> : <p class="line dim">{texts.notRebuilt()}</p>;
}
