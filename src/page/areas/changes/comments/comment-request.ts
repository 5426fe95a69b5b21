import { cutText } from "../../../../shared/text/cut-text.ts";
import type { Host } from "../../../host/bridge.ts";
import type { Session } from "../../../store/session/session.ts";
import { quoted } from "../quoted.ts";
import { type Place, pathFromFolder, textNow } from "../session-edits.ts";
import { texts } from "../texts.ts";
import { findPassage, type LineComment, numbersOf, type Passage } from "./line-comments.ts";

/** Limits the quoted text: in a minified file one line can hold everything. */
const MOST_QUOTED = 2000;

/** The request to the agent: the comments by file, each with the present position of its line. */
export async function commentRequest(
  host: Host,
  session: Session,
  place: Place,
  comments: readonly LineComment[],
): Promise<string> {
  const paths = [...new Set(comments.map(({ path }) => path))].sort();
  const said = await Promise.all(
    paths.map(async (path) => {
      const now = await textNow(host, session.folder.peek(), place.repoRoot, path);
      const lines = now?.split("\n").map((text, index) => ({ text, number: index + 1 }));
      return comments
        .filter((comment) => comment.path === path)
        .map(({ about, words }) => ({
          ...placeNow(about, lines),
          text: about.text,
          words: words.peek().trim(),
        }))
        .toSorted((a, b) => a.number - b.number)
        .map(({ number, note, text, words }) => {
          const where = `${pathFromFolder(place, path)}:${numbersOf({ number, text })}${note && ` (${note})`}`;
          return `${quoted(`${where}\n${cutText(text, MOST_QUOTED)}`)}\n${words}`;
        });
    }),
  );
  return texts.commentRequest(said.flat().join("\n\n"));
}

/**
 * The present position of a commented line. If the file can't be read as text, the position in the comment is used.
 */
function placeNow(
  about: Passage,
  lines: readonly { text: string; number: number }[] | undefined,
): { number: number; note: string } {
  const { number, isRemoved } = about;
  if (isRemoved) return { number, note: texts.isRemoved() };
  if (!lines) return { number, note: "" };
  const [found] = findPassage(about, lines);
  return found ? { number: found.number, note: "" } : { number, note: texts.isChanged() };
}
