import type { VNode } from "preact";
import { useState } from "preact/hooks";
import type { ToolDiffDetail } from "../../shared/timeline/timeline-item.ts";
import { count } from "../language.ts";
import { type ChangedLine, changeOf } from "./change.ts";
import { CodeLine, useCodeLines } from "./code.tsx";
import type { Run } from "./code-lines.ts";

const SHOWN_AT_FIRST = 240;

const SIGNS: Record<ChangedLine["kind"], string> = { same: " ", added: "+", removed: "−", gap: "" };

interface ChangeViewProps extends Pick<ChangedLinesProps, "isAlone"> {
  detail: ToolDiffDetail;
}

/** An edit as numbered lines with syntax colours. */
export const ChangeView = ({ detail, isAlone }: ChangeViewProps) => (
  <ChangedLines {...useChangedLines(detail)} isAlone={isAlone} />
);

export function useChangedLines(detail: ToolDiffDetail): ChangedLinesProps {
  const { lines } = changeOf(detail);
  const { firstLine = 1 } = detail;
  const language = languageOf(detail.path ?? "");
  const before = useCodeLines(detail.before, language);
  const after = useCodeLines(detail.after, language);
  return {
    lines,
    runsOf: ({ kind, number }) => (kind === "removed" ? before : after)[number - firstLine],
  };
}

export const languageOf = (path: string) => path.split(/[./\\]/).at(-1) ?? "";

export interface ChangedLinesProps {
  lines: readonly ChangedLine[];
  /** The coloured parts of a line, or undefined when they are unknown. */
  runsOf: (line: ChangedLine) => readonly Run[] | undefined;
  remarks?: Remarks;
  /** Outside of a list in which the arrow keys lead to the button. */
  isAlone?: boolean | undefined;
}

/** Comments on lines. With them, the lines are a list for keyboard navigation. */
interface Remarks {
  nameOf: (line: ChangedLine) => string;
  /**
   * The comments below each line, with keys so that they stay the same elements when their line moves. Those without
   * a line are above all others.
   */
  below: ReadonlyMap<ChangedLine | undefined, readonly VNode[]>;
}

export function ChangedLines({ lines, runsOf, remarks, isAlone }: ChangedLinesProps) {
  const [isWhole, setWhole] = useState(false);
  const lastRemark = remarks?.below.size ? lines.findLastIndex((line) => remarks.below.has(line)) : -1;
  const shown = isWhole ? lines : lines.slice(0, Math.max(SHOWN_AT_FIRST, lastRemark + 1));
  const hidden = lines.length - shown.length;
  const below = (line: ChangedLine | undefined) => remarks?.below.get(line) ?? [];
  return (
    <div class="change">
      <pre role={remarks && "list"}>
        {/* All in one list, so that a comment stays the same element, with the text being written, when its line disappears. */}
        {[
          ...below(undefined),
          ...shown.flatMap((line, index) => {
            const { kind, number, text } = line;
            // An empty line would be missing in copied code.
            const runs = (text && runsOf(line)) || [{ text: text || "\n", tone: "" as const }];
            const stop = remarks && kind !== "gap" && stopOf(index, remarks.nameOf(line));
            return [
              <div key={index} class={kind} data-number={number || undefined} {...stop}>
                <b>{SIGNS[kind]}</b>
                <span>{kind === "gap" ? "⋯" : <CodeLine runs={runs} />}</span>
              </div>,
              ...below(line),
            ];
          }),
        ]}
      </pre>
      {hidden > 0 && (
        <button
          type="button"
          class="button"
          {...{ [remarks ? "data-stop" : "data-inner"]: true }}
          tabIndex={isAlone ? 0 : -1}
          onClick={() => setWhole(true)}
        >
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

const stopOf = (index: number, name: string) => ({
  ...{ "data-stop": true, "data-line": index, tabIndex: -1 },
  ...{ role: "listitem" as const, "aria-label": name },
});
