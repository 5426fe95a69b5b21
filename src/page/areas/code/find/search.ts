import { nameSessionReferences } from "../../../../shared/sessions/session-references.ts";
import type { TranscriptHit } from "../../../../shared/sessions/session-search.ts";
import type { Found } from "../../../store/session/session.ts";
import type { Item, ToolItem, Turn } from "../../../store/session/turn.ts";
import { changeOf } from "../../../text/change.ts";
import { plain } from "../../../text/plain.ts";
import { argumentsText, stepText } from "../timeline/steps/step-text.ts";

/** Finds a text in a conversation, including parts that are not rendered. */
type Search = (turns: readonly Turn[], query: string, folder: string) => Found[];

export function createSearch(): Search {
  const written = keeping(plain);
  const read = keeping(prose);

  return (turns, query, folder) => {
    const wanted = plain(query);
    // A query with Markdown characters is meant for code, so the unchanged text is searched.
    const comparable = MARKS.test(query) ? written : read;
    if (wanted.trim() === "") return [];
    return turns.flatMap((turn): Found[] => {
      const request = turn.request && written(turn.request, nameSessionReferences(turn.request.text));
      const found: Found[] = placesOf(request ?? "", wanted).map((_, nth) => ({ turn, nth }));
      for (const item of turn.items.peek()) {
        if (item.kind === "answer" || item.kind === "thought") {
          const places = placesOf(comparable(item, item.text.peek()), wanted);
          for (const nth of places.keys()) found.push({ turn, item, nth });
        } else if (item.kind === "tool" && stepHolds(item, wanted, folder, written)) {
          found.push({ turn, item, nth: 0 });
        }
      }
      return found;
    });
  };
}

/** Texts in their comparable form, kept by their owner, since each typed letter searches the same ones again. */
type Comparable = (owner: object, source: string) => string;

function keeping(read: (source: string) => string): Comparable {
  const known = new WeakMap<object, { source: string; text: string }>();
  return (owner, source) => {
    const entry = known.get(owner);
    if (entry?.source === source) return entry.text;
    const text = read(source);
    known.set(owner, { source, text });
    return text;
  };
}

function placesOf(text: string, wanted: string): number[] {
  const places = [];
  for (let at = text.indexOf(wanted); at >= 0; at = text.indexOf(wanted, at + wanted.length)) places.push(at);
  return places;
}

const MARKS = /[*`_~]/;

/** Markdown roughly as it is shown: links as their text, without the marks around words and code. */
function prose(markdown: string): string {
  const text = markdown
    .replace(/^ *(?:```|~~~).*$/gm, "")
    .replace(/\[([^[\]\n]*)\]\([^()\s]*\)/g, "$1")
    .replace(/[*`]|~~|(?<![\p{L}\p{N}])_+|_+(?![\p{L}\p{N}])/gu, "");
  return plain(text);
}

function stepHolds(item: ToolItem, wanted: string, folder: string, comparable: Comparable): boolean {
  if (plain(stepText(item, "ran", folder).object).includes(wanted)) return true;
  const result = item.result.peek();
  const { detail } = result ?? {};
  if (!detail) {
    const output = result?.isLeftOut ? "" : result?.output;
    return comparable(item, `${argumentsText(item)}\n${output ?? ""}`).includes(wanted);
  }
  // Comparing two files takes long, so the plain texts are checked first.
  if (!comparable(detail, `${detail.before}\n${detail.after}`).includes(wanted)) return false;
  return changeOf(detail).lines.some(({ text }) => plain(text).includes(wanted));
}

/**
 * Finds the match that belongs to a hit of the search in all sessions. The host also counts turns that are not shown,
 * so the text around the hit decides, and the number only between equal texts.
 */
export function placeOfHit(found: readonly Found[], { snippet, turnIndex, role }: TranscriptHit): number {
  const words = prose(snippet.replace(/^…|…$/g, "")).replace(/ +/g, " ").trim();
  const isMeant = ({ turn, item }: Found) => {
    if ((role === "user") !== (item === undefined)) return false;
    return textOf(turn, item).includes(words);
  };
  const distance = ({ turn }: Found) => Math.abs((turn.request?.turnIndex ?? -1) - turnIndex);
  const candidates = found.filter(isMeant);
  const nearest = (candidates.length > 0 ? candidates : found).reduce<Found | undefined>(
    (best, one) => (best && distance(best) <= distance(one) ? best : one),
    undefined,
  );
  return nearest ? found.indexOf(nearest) : -1;
}

function textOf(turn: Turn, item: Item | undefined): string {
  const source = item && "text" in item ? item.text.peek() : nameSessionReferences(turn.request?.text ?? "");
  return prose(source).replace(/ +/g, " ");
}
