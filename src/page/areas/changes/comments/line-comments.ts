import { computed, type ReadonlySignal, type Signal, signal } from "@preact/signals";
import { asNumber, asRecord, str } from "../../../../shared/text/json-values.ts";
import { keepBeside } from "../../../store/kept/keep-beside.ts";
import type { KeptDrafts } from "../../../store/kept/kept-drafts.ts";
import { onePer } from "../../../store/one-per.ts";
import type { Session } from "../../../store/session/session.ts";
import { NOTHING_WRITTEN } from "../../../store/writing/writing.ts";
import type { ChangedLine } from "../../../text/change.ts";

/** One or more lines as they were when they were commented on. */
export interface Passage {
  /** The number of the first line. */
  number: number;
  text: string;
  /** The change removed these lines: number and text are from before it. */
  isRemoved: boolean;
  /** The neighbouring lines, to tell these lines from others with the same text. */
  above: string;
  below: string;
}

export interface LineComment {
  readonly id: string;
  /** Relative to the repository's root. */
  readonly path: string;
  readonly about: Passage;
  /** A signal for each comment, so that typing doesn't render the other lines again. */
  readonly words: Signal<string>;
}

/** The person's comments on changed lines, kept until they are sent to the agent. */
export interface LineComments {
  readonly all: ReadonlySignal<readonly LineComment[]>;
  /** The comments that aren't empty. */
  readonly written: ReadonlySignal<readonly LineComment[]>;
  /** Adds an empty comment, and removes other comments that are still empty. */
  begin(path: string, about: Passage): void;
  remove(comments: readonly LineComment[]): void;
}

export const commentsOf = onePer(createComments);

const isWritten = ({ words }: LineComment) => words.value.trim() !== "";

/** Comments are kept when the window closes, like all unsent text. */
export function createComments(session: Session, drafts: KeptDrafts): LineComments {
  const keyOf = (id: string | null) => `comments ${id ?? ""}`;
  const all = signal((drafts.draftOf(keyOf(session.id.peek())).comments ?? []).flatMap(readComment));
  const written = computed(() => all.value.filter(isWritten));
  keepBeside(drafts, session.id, keyOf, () => ({
    ...NOTHING_WRITTEN,
    comments: written.value.map(({ words, ...comment }) => ({ ...comment, words: words.value })),
  }));
  return {
    all,
    written,
    begin(path, about) {
      all.value = [...written.peek(), { id: crypto.randomUUID(), path, about, words: signal("") }];
    },
    remove(comments) {
      all.value = all.peek().filter((comment) => !comments.includes(comment));
    },
  };
}

function readComment(value: unknown): LineComment[] {
  const record = asRecord(value);
  const about = asRecord(record?.about);
  const [id, path, words] = [str(record?.id), str(record?.path), str(record?.words)];
  if (!about || id === "" || path === "" || words === "") return [];
  const { text, above, below } = about;
  return [
    {
      ...{ id, path, words: signal(words) },
      about: {
        ...{ number: asNumber(about.number) ?? 0, isRemoved: about.isRemoved === true },
        ...{ text: str(text), above: str(above), below: str(below) },
      },
    },
  ];
}

/** The lines of one side of a change, with the gaps between them. */
const sideOf = (lines: readonly ChangedLine[], isRemoved: boolean) =>
  lines.filter(({ kind }) => kind === "gap" || (kind === "removed") === isRemoved);

/** Git often stores a line without the carriage return that it has on disk. */
const withoutEnd = (line: { text: string } | undefined) => line?.text.replace(/\r$/, "");

/** If lines from both sides are selected, only the present ones are used. A passage never spans a gap. */
export function passageOf(lines: readonly ChangedLine[], chosen: readonly ChangedLine[]): Passage {
  const together = chosen.slice(chosen.findLastIndex(({ kind }) => kind === "gap") + 1);
  const isRemoved = together.every(({ kind }) => kind === "removed");
  const own = sideOf(together, isRemoved);
  const side = sideOf(lines, isRemoved);
  const [first] = own;
  const start = first ? side.indexOf(first) : 0;
  return {
    number: first?.number ?? 0,
    text: own.map(withoutEnd).join("\n"),
    isRemoved,
    above: withoutEnd(side[start - 1]) ?? "",
    below: withoutEnd(side[start + own.length]) ?? "",
  };
}

/** "7", or "7-9". */
export function numbersOf({ number, text }: Pick<Passage, "number" | "text">): string {
  const last = number + text.split("\n").length - 1;
  return last > number ? `${number}-${last}` : `${number}`;
}

/** The comments by the last line that each refers to now. Comments whose lines are gone have the key undefined. */
export function placeComments(
  comments: readonly LineComment[],
  lines: readonly ChangedLine[],
): ReadonlyMap<ChangedLine | undefined, readonly LineComment[]> {
  const placed = new Map<ChangedLine | undefined, readonly LineComment[]>();
  for (const comment of comments) {
    const line = findPassage(comment.about, sideOf(lines, comment.about.isRemoved)).at(-1);
    placed.set(line, [...(placed.get(line) ?? []), comment]);
  }
  return placed;
}

/** Matches text with letters or digits: a brace or an empty line identifies nothing. */
const SAYS_SOMETHING = /[\p{L}\p{N}]/u;

/**
 * Finds the lines of a passage again. Among places with the same text, the one with the same neighbours wins, else
 * the nearest.
 */
export function findPassage<Line extends { number: number; text: string }>(
  { number, text, above, below }: Passage,
  lines: readonly Line[],
): readonly Line[] {
  const texts = text.split("\n");
  const standing = lines.map(withoutEnd);
  const places = lines.flatMap((line, index) => {
    const isThere = line.number > 0 && texts.every((wanted, offset) => standing[index + offset] === wanted);
    if (!isThere) return [];
    const neighbours =
      Number(standing[index - 1] === above) + Number(standing[index + texts.length] === below);
    return { index, neighbours, distance: Math.abs(line.number - number) };
  });
  const [best] = places
    .filter(({ neighbours }) => neighbours > 0 || SAYS_SOMETHING.test(text))
    .toSorted((a, b) => b.neighbours - a.neighbours || a.distance - b.distance);
  return best ? lines.slice(best.index, best.index + texts.length) : [];
}
