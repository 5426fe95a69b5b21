/*
 * Checks that comments find their lines again in a changed text, reach the agent with their
 * present places, and outlast a restart. The tests share one change, from BEFORE to AFTER, on
 * which `comment` begins a comment for each named place; they then go on with another text, a fake
 * host or a second layout.
 */
import { expect, test } from "vitest";
import type { Host } from "../../../host/bridge.ts";
import { createLayout } from "../../../store/kept/layout.ts";
import { memory } from "../../../store/kept/storage.fixture.ts";
import { newSession } from "../../../store/session/session.ts";
import { changeOf } from "../../../text/change.ts";
import { commentRequest } from "./comment-request.ts";
import { createComments, passageOf, placeComments } from "./line-comments.ts";

const BEFORE = "one\ntwo\nthree\n";
const AFTER = "one {\n  go();\n}\ntwo {\n  go();\n}\nthree\n";

const session = () => newSession("s1", "s1", "/shop/web");
const linesOf = (after: string, before = BEFORE) => changeOf({ before, after }).lines;

/** Comments on lines of the first change. A line is named by its kind and number, a range as "… to …". */
function comment(...places: string[]) {
  const storage = memory();
  const layout = createLayout(storage, memory());
  const comments = createComments(session(), layout);
  const lines = linesOf(AFTER);
  for (const place of places) {
    const [first = -1, last = first] = place
      .split(" to ")
      .map((name) => lines.findIndex(({ kind, number }) => `${kind} ${number}` === name));
    // `begin` drops comments that are still empty, so each needs its words before the next pass of
    // the loop.
    comments.begin("web/a.ts", passageOf(lines, lines.slice(first, last + 1)));
    const begun = comments.all.value.at(-1);
    if (begun) begun.words.value = `about ${place}`;
  }
  return { comments, layout, storage };
}

test.each([
  ["stays where it is", "added 2", AFTER, "added 2"],
  ["moves with its line", "added 5", `new\nnewer\n${AFTER}`, "added 7"],
  [
    "knows its line from a twin by what is around it",
    "added 5",
    AFTER.replace("one {\n  go();\n}", "one"),
    "added 3",
  ],
  ["knows a brace by what is around it", "added 6", AFTER.replace("one {\n  go();\n}", "one"), "added 4"],
  ["stays at a line that only ends otherwise", "added 5", AFTER.replaceAll("\n", "\r\n"), "added 5"],
  ["loses a line that was written anew", "added 4", AFTER.replace("two {", "too {"), undefined],
  ["takes no other brace for its own", "added 6", "one {\n  x();\n}\n\ntwo\nthree\n", undefined],
  ["keeps to those of several lines that are there now", "removed 2 to added 5", `new\n${AFTER}`, "added 6"],
  ["stays with a line that was removed", "removed 2", AFTER, "removed 2"],
])("a comment %s", (_, place, after, expected) => {
  const { comments } = comment(place);
  // The keys are the last lines of the passages, so a range is checked by its end. A lost comment
  // has the key undefined, which `line &&` hands on.
  const [line] = placeComments(comments.all.value, linesOf(after)).keys();
  expect(line && `${line.kind} ${line.number}`).toBe(expected);
});

test("the agent is told each place as it is by now, in the order of the files", async () => {
  const { comments } = comment("added 5 to added 6", "added 4", "removed 1");
  const request = async (_: string, { path }: { path: string }) => ({
    file:
      path === "/shop/web/a.ts"
        ? { before: "", after: `new\n${AFTER.replace("two {", "too {")}` }
        : undefined,
  });
  const host = { request } as unknown as Host;
  const place = { repoRoot: "/shop", folder: "web" };
  expect(await commentRequest(host, session(), place, comments.written.value)).toBe(
    `Resolva estes comentários sobre as alterações:

> a.ts:1 (removido pela alteração)
> one
about removed 1

> a.ts:4 (mudou desde então)
> two {
about added 4

> a.ts:6-7
>   go();
> }
about added 5 to added 6`,
  );
});

test("what was begun is there after a restart, and goes with the session when that gets another name", () => {
  const { comments, layout, storage } = comment("added 2", "added 4");
  // This third comment has no words, so it isn't in `written` and is not kept.
  comments.begin("web/a.ts", { number: 1, text: "x", isRemoved: false, above: "", below: "" });
  layout.save();
  const next = createLayout(storage, memory());
  const open = session();
  const kept = createComments(open, next);
  const said = (of = kept) => of.all.value.map(({ about, words }) => `${about.number} ${words}`);
  expect(said()).toEqual(["2 about added 2", "4 about added 4"]);
  // Comments are kept under the session's id, so from here on they must be found under s2 and no
  // longer under s1.
  open.id.value = "s2";
  kept.remove(kept.all.value.slice(0, 1));
  expect(said(createComments(newSession("s2", "s2", ""), next))).toEqual(["4 about added 4"]);
  expect(said(createComments(session(), next))).toEqual([]);
});
