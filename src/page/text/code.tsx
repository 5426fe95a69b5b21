import { signal } from "@preact/signals";
import { useEffect, useMemo, useRef, useState } from "preact/hooks";
import { MOST_COLOURED, plainLines, type Run } from "./code-lines.ts";

type Highlight = typeof import("./highlight.ts").highlightedLines;

// The syntax highlighter is half of the page's code, so it is loaded when the first code is shown.
const highlighter = signal<Highlight | null>(null);

/** Code up to this length is coloured between two frames; longer code when the page is idle. */
const AT_ONCE = 6000;
/** Growing code is coloured in pieces of this length. */
const GROWN = 1000;
const STANDS_STILL_MS = 300;

interface Coloured {
  code: string;
  lines: readonly Run[][];
  /** False when the last part was coloured without the code before it. */
  isWhole: boolean;
}

/** The lines of code that may still grow, coloured when there is time. */
export function useCodeLines(code: string, language: string): readonly Run[][] {
  const highlight = highlighter.value;
  const [late, setLate] = useState<Coloured>();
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
  const begun = late && code.startsWith(late.code) ? late : undefined;
  const lines = useMemo(() => {
    if (highlight && isShort) return highlight(code, language);
    if (!highlight || !begun) return plainLines(code);
    if (begun.code === code) return begun.lines;
    // The last coloured line may have become longer.
    const settled = begun.lines.slice(0, -1);
    const rest = code.slice(begun.code.lastIndexOf("\n") + 1);
    const isColoured = rest.length <= AT_ONCE && code.length <= MOST_COLOURED;
    return [...settled, ...(isColoured ? highlight(rest, language) : plainLines(rest))];
  }, [highlight, isShort, code, language, begun]);

  useEffect(() => {
    if (!highlight || isShort || isWaiting.current || (late?.code === code && late.isWhole)) return;
    // When the code becomes too long, the lines coloured so far keep their colours.
    if (begun && code.length > MOST_COLOURED) return;
    if (begun && code.length - begun.code.length > GROWN) return setLate({ code, lines, isWhole: false });
    const colour = () => {
      isWaiting.current = true;
      requestIdleCallback(() => {
        isWaiting.current = false;
        const whole = newest.current;
        setLate({ code: whole, lines: highlight(whole, language), isWhole: true });
      });
    };
    if (!begun) return colour();
    const timer = setTimeout(colour, STANDS_STILL_MS);
    return () => clearTimeout(timer);
  }, [highlight, isShort, begun, code, language, late, lines]);

  return lines;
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
