import { signal } from "@preact/signals";
import { useEffect, useMemo, useRef, useState } from "preact/hooks";
import { plainLines, type Run } from "./code-lines.ts";

type Highlight = typeof import("./highlight.ts").highlightedLines;

// The highlighter is half of the page's code and starts only when the first code is shown.
const highlighter = signal<Highlight | null>(null);

/** Up to here colouring fits between two frames; longer code gets its colours when the page has nothing to do. */
const AT_ONCE = 6000;

/** The lines of a code that may still grow, in colours as soon as there is time for them. */
export function useCodeLines(code: string, language: string): readonly Run[][] {
  const highlight = highlighter.value;
  const [late, setLate] = useState<{ code: string; lines: readonly Run[][] }>();
  const isWaiting = useRef(false);
  const newest = useRef(code);
  newest.current = code;

  useEffect(() => {
    if (highlight) return;
    void import("./highlight.ts").then(({ highlightedLines }) => {
      highlighter.value = highlightedLines;
    });
  }, [highlight]);

  const isShort = code.length <= AT_ONCE;
  useEffect(() => {
    if (!highlight || isShort || isWaiting.current || late?.code === code) return;
    isWaiting.current = true;
    requestIdleCallback(() => {
      isWaiting.current = false;
      setLate({ code: newest.current, lines: highlight(newest.current, language) });
    });
  }, [highlight, isShort, code, language, late]);

  return useMemo(() => {
    if (highlight && isShort) return highlight(code, language);
    const plain = plainLines(code);
    if (!late || !code.startsWith(late.code)) return plain;
    // The last coloured line may have grown since.
    const settled = late.code === code ? late.lines : late.lines.slice(0, -1);
    return [...settled, ...plain.slice(settled.length)];
  }, [highlight, isShort, code, language, late]);
}

export function CodeLine({ runs }: { runs: readonly Run[] }) {
  return (
    <>
      {runs.map(({ text, tone }, index) =>
        tone === "" ? (
          text
        ) : (
          <span key={index} class={`tone-${tone}`}>
            {text}
          </span>
        ),
      )}
    </>
  );
}
