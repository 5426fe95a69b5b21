import type { PageChange, PageNode } from "./surrounding.ts";

/** Distinguishes real news in a page from constant changes. */
export interface News {
  hear(changes: Iterable<PageChange>): void;
  /**
   * A number that stays the same while the element's text does. `withNumbers`: numbers in the text are names, so they
   * count.
   */
  in(element: PageNode, withNumbers: boolean): number;
  /** A number that stays the same while the element looks the same, apart from its text. */
  looksOf(element: PageNode): number;
}

interface Hearing {
  marks: WeakMap<PageNode, number>;
  habits: WeakMap<PageNode, { times: number; mark: number; at: number; readings: number }>;
}

/**
 * Runs in a page. A text that changes once is news. A text that changes repeatedly with the same words, such as a
 * price, or that only grows, such as a log, counts as unchanged, from its beginning on.
 */
export function hearNews(): News {
  const RHYTHM_MS = 2000;
  const letters = (text: string) => text.replace(/[^\p{L}]+/gu, "");
  // Prices, times and percentages don't identify anything.
  const lettersAndNumbers = (text: string) =>
    text.replace(/\d+([.,:]\d+)+|\d+\s*%/g, "").replace(/[^\p{L}\d]+/gu, "");
  const withoutClocks = (text: string) => text.replace(/\d+(:\d\d)+([.,]\d+)?/g, "");
  const textOf = (nodes: Iterable<PageNode>) => [...nodes].map((node) => node.textContent ?? "").join("");
  const hearing = (): Hearing => ({ marks: new WeakMap(), habits: new WeakMap() });
  const [words, numbers, looks] = [hearing(), hearing(), hearing()];
  let readings = 0;

  const note = ({ marks, habits }: Hearing, node: PageNode, isSame: boolean, hasRhythm: boolean) => {
    const at = performance.now();
    const last = habits.get(node) ?? { times: 0, mark: 0, at: Number.NEGATIVE_INFINITY, readings };
    // A slide show has other words each time.
    const goesOn = isSame || (hasRhythm && at - last.at < RHYTHM_MS);
    const times = goesOn ? last.times + 1 : 0;
    const isNew = times < 2;
    const mark = isNew ? Math.floor(Math.random() * 2 ** 31) : last.mark;
    habits.set(node, { times, mark, at, readings: isNew ? readings : last.readings });
    // At the second change, the first one no longer counts as news, unless the page was read in between.
    if (times > 2 || (times === 2 && last.readings !== readings)) return;
    for (let around: PageNode | null | undefined = node; around; around = around.parentNode ?? around.host) {
      marks.set(around, (marks.get(around) ?? 0) ^ mark);
    }
  };

  return {
    hear(changes) {
      const texts = new Map<PageNode, { before: string; after: string }>();
      const drawn = new Set<PageNode>();
      for (const { type, target, oldValue, addedNodes, removedNodes } of changes) {
        if (type === "attributes") {
          drawn.add(target);
          continue;
        }
        const { before, after } = texts.get(target) ?? { before: "", after: "" };
        const isText = type === "characterData";
        texts.set(target, {
          before: isText ? before || (oldValue ?? "") : before + textOf(removedNodes),
          after: isText ? (target.textContent ?? "") : after + textOf(addedNodes),
        });
      }
      for (const node of drawn) note(looks, node, false, true);
      for (const [node, { before, after }] of texts) {
        if (withoutClocks(before) === withoutClocks(after)) continue;
        note(words, node, letters(after).startsWith(letters(before)), true);
        note(numbers, node, lettersAndNumbers(after).startsWith(lettersAndNumbers(before)), false);
      }
    },
    in(element, withNumbers) {
      readings++;
      return (withNumbers ? numbers : words).marks.get(element) ?? 0;
    },
    looksOf(element) {
      readings++;
      return looks.marks.get(element) ?? 0;
    },
  };
}
