import { useState } from "preact/hooks";
import type { ToolDiffDetail } from "../../shared/timeline/timeline-item.ts";
import { count } from "../ui/text.ts";
import { type ChangedLine, changeOf } from "./change.ts";
import { CodeLine, useCodeLines } from "./code.tsx";
import type { Run } from "./code-lines.ts";

const SHOWN_AT_FIRST = 240;

const SIGNS: Record<ChangedLine["kind"], string> = { same: " ", added: "+", removed: "−", gap: "" };

/** An edit as numbered lines, in the colours of its language. */
export function ChangeView({ detail }: { detail: ToolDiffDetail }) {
  const { lines } = changeOf(detail);
  const language = languageOf(detail.path ?? "");
  const before = useCodeLines(detail.before, language);
  const after = useCodeLines(detail.after, language);
  return (
    <ChangedLines
      lines={lines}
      runsOf={({ kind, number }) => (kind === "removed" ? before : after)[number - 1]}
    />
  );
}

export const languageOf = (path: string) => path.split(/[./\\]/).at(-1) ?? "";

interface ChangedLinesProps {
  lines: readonly ChangedLine[];
  /** A line in colours, if it is known in which. */
  runsOf: (line: ChangedLine) => readonly Run[] | undefined;
}

export function ChangedLines({ lines, runsOf }: ChangedLinesProps) {
  const [isWhole, setWhole] = useState(false);
  const shown = isWhole ? lines : lines.slice(0, SHOWN_AT_FIRST);
  const hidden = lines.length - shown.length;
  return (
    <div class="change">
      <pre>
        {shown.map((line, index) => {
          const { kind, number, text } = line;
          const runs = runsOf(line) ?? [{ text, tone: "" as const }];
          return (
            <div key={index} class={kind} data-number={number || undefined}>
              <b>{SIGNS[kind]}</b>
              <span>{kind === "gap" ? "⋯" : <CodeLine runs={runs} />}</span>
            </div>
          );
        })}
      </pre>
      {hidden > 0 && (
        <button type="button" class="button" data-inner tabIndex={-1} onClick={() => setWhole(true)}>
          {count(
            hidden,
            ["Mostrar mais 1 linha", "Show 1 more line"],
            [`Mostrar mais ${hidden} linhas`, `Show ${hidden} more lines`],
          )}
        </button>
      )}
    </div>
  );
}
