import type { ComponentChildren } from "preact";
import { useEffect, useMemo, useState } from "preact/hooks";
import type { CommitScope, CommitSelectionItem } from "../../../shared/git/commit-selection.ts";
import { errorMessage } from "../../../shared/text/error-message.ts";
import type { ToolDiffDetail } from "../../../shared/timeline/timeline-item.ts";
import type { Session } from "../../store/session/session.ts";
import { useWorkbench } from "../../store/workbench.ts";
import { languageOf, useChangedLines } from "../../text/change-view.tsx";
import { useCodeLines } from "../../text/code.tsx";
import { Failure } from "../../ui/action.tsx";
import { CommentedLines } from "./comments/commented-lines.tsx";
import { readPatch } from "./patch.ts";
import { texts } from "./texts.ts";

/**
 * Reads data for the visible file, and ignores answers for an earlier one. `key` contains everything that the answer
 * depends on.
 */
function useRead<Result>(key: string, read: () => Promise<Result>): { result?: Result; problem?: string } {
  const [state, setState] = useState<{ result?: Result; problem?: string }>({});
  useEffect(() => {
    let isCurrent = true;
    read().then(
      (result) => isCurrent && setState({ result }),
      // Keep showing what was read before.
      (error) => isCurrent && setState((before) => ({ ...before, problem: errorMessage(error) })),
    );
    return () => {
      isCurrent = false;
    };
  }, [key]);
  return state;
}

interface SelectedFileProps {
  session: Session;
  /** Reads the changes again. */
  refresh: () => Promise<void>;
  scope: CommitScope;
  item: CommitSelectionItem;
  /** Shown while no commit can be previewed, as when other files are being written all the time. */
  instead: ComponentChildren;
}

/** The changes that a commit would make to this file. */
export function SelectedFile({ session, refresh, scope, item, instead }: SelectedFileProps) {
  const { host } = useWorkbench();
  const dir = session.folder.value;
  const { result, problem } = useRead(`${scope.snapshot} ${item.source} ${item.path}`, () =>
    host.request("app/git/preview", { dir, snapshot: scope.snapshot, selection: [item] }),
  );
  useEffect(() => {
    // The usual reason is that the agent has changed the files since.
    if (problem) void refresh();
  }, [problem, refresh]);
  if (!result) {
    return (
      <>
        <Failure message={problem ?? null} />
        {problem && instead}
      </>
    );
  }
  return (
    <>
      <PatchView patch={result.patch} path={item.path} session={session} />
      {result.truncated && <p class="line dim">{texts.cut()}</p>}
    </>
  );
}

function PatchView({ patch, path, session }: { patch: string; path: string; session: Session }) {
  const { lines, before, after, place, isBinary, isEmpty } = useMemo(() => readPatch(patch), [patch]);
  const language = languageOf(path);
  const old = useCodeLines(before, language);
  const now = useCodeLines(after, language);
  if (isEmpty) return <p class="line dim">{texts.emptyFile()}</p>;
  if (lines.length === 0) return <p class="line dim">{isBinary ? texts.binary() : texts.sameText()}</p>;
  return (
    <CommentedLines
      session={session}
      path={path}
      lines={lines}
      runsOf={(line) => (line.kind === "removed" ? old : now)[place.get(line) ?? -1]}
    />
  );
}

interface ComparedFileProps {
  session: Session;
  /** Relative to the repository's root. */
  path: string;
  name: string;
  /** Returns null when there is nothing to compare. */
  read: () => Promise<ToolDiffDetail | null>;
  /** Why there is nothing to compare. */
  reason?: string;
}

export function ComparedFile({ name, read, reason = texts.notRebuilt(), ...place }: ComparedFileProps) {
  const { result, problem } = useRead(name, read);
  if (problem) return <Failure message={problem} />;
  if (result === undefined) return null;
  if (!result) return <p class="line dim">{reason}</p>;
  const { before, after } = result;
  return (
    <>
      {before === after && <p class="line dim">{after === "" ? texts.emptyFile() : texts.noDifference()}</p>}
      <ComparedLines {...place} detail={result} />
    </>
  );
}

const ComparedLines = ({ detail, ...place }: { session: Session; path: string; detail: ToolDiffDetail }) => (
  <CommentedLines {...place} {...useChangedLines(detail)} />
);
