/*
 * Checks the logic behind the text field as plain functions, without rendering a component. A
 * suggestion's way is followed in order: a trigger is found before the caret, suggestions are
 * looked up for it, Enter is allowed to accept one or not, and the accepted one goes into the text
 * and on into the prompt. Lookups are asynchronous and get small objects for host and session,
 * cast with `as never`, so the compiler doesn't notice when suggestionsFor starts to need another
 * member. The tests share no state and can run in any order.
 */
import { expect, test } from "vitest";
import { readReferences, writeReferences } from "../../../store/writing/references.ts";
import { sendsWith } from "../../../ui/writing/send-key.ts";
import { complete, isNamed, triggerAt } from "./completion.ts";
import { suggestionsFor } from "./suggestions.ts";

test.each([
  ["look at @src/ma|", { kind: "file", start: 8, query: "src/ma" }],
  ["@|", { kind: "file", start: 0, query: "" }],
  ["as in #old|", { kind: "session", start: 6, query: "old" }],
  ["/rev|", { kind: "skill", start: 0, query: "rev" }],
  ["either/or|", null],
  ["see /etc|", null],
  ["me@example|", null],
  ["@one two|", null],
])("%s", (marked, expected) => {
  // The index of "|" is also the caret's position once the mark is removed. In the first case it
  // is 15, and 15 - 6 typed letters - 1 gives the start, 8.
  expect(triggerAt(marked.replace("|", ""), marked.indexOf("|"))).toEqual(expected);
});

// "12" has no character other than digits, so it must begin the label; being a later word is not
// enough. "portao" fits with or without the accent and also as a later word, while "tao" lies
// inside a word and fails. An empty query begins any label. For a file, the label isn't compared
// at all.
test.each([
  ["session", "12", "Portão 12", false],
  ["session", "portao", "Portão 12", true],
  ["session", "portao", "Pinte o portão", true],
  ["session", "tao", "Pinte o portão", false],
  ["session", "", "Portão 12", true],
  ["file", "ata", "combinata.ts", true],
] as const)("Enter behind a %s %j takes %j: %s", (kind, query, label, isTaken) => {
  expect(isNamed({ insert: "", label, detail: "" }, { kind, start: 0, query })).toBe(isTaken);
});

test("a suggestion takes the place of the word and the caret goes on behind it", () => {
  // The caret at 7 is right behind "#ol". The rest, " now", brings its own space, so none is
  // added, and the caret moves past that space: 4 + 8 + 1 = 13.
  const writing = { text: "see #ol now", references: [], attachments: [] };
  const reference = { id: "s(1)", title: "Old [x]" };
  const done = complete(
    writing,
    7,
    { kind: "session", start: 4, query: "ol" },
    {
      insert: "#Old [x]",
      label: "",
      detail: "",
      reference,
    },
  );
  const written = { text: "see #Old [x] now", references: [reference] };
  expect(done).toEqual({ writing: { ...written, attachments: [] }, caret: 13 });

  // The title and the id contain characters that would end a link early. The "]" is therefore
  // escaped and the parentheses are percent-encoded, and reading the prompt back must restore
  // both.
  const prompt = writeReferences(done.writing);
  expect(prompt).toBe("see [#Old [x\\]](#session:s%281%29) now");
  expect(readReferences(prompt)).toEqual(written);
});

test("a file is named so that it calls no agent and ends where its name does", async () => {
  const files = ["test", "src/test", "for @agent:test now.txt", "my notes/may.csv"].map((relative) => ({
    relative,
  }));
  // Each request gets the same answer, with files and agents together, so the test doesn't depend
  // on which of them is asked for first.
  const host = { request: async () => ({ files, discovery: { resolved: [] } }) };
  const session = { folder: { peek: () => "/shop" } };
  const found = await suggestionsFor(host as never, session as never, { kind: "file", start: 0, query: "t" });
  expect(found.map(({ insert }) => insert)).toEqual(["@./test", "@src/test", '@"my notes/may.csv"']);
});

test("a remote host that names files without end doesn't have them all sorted", async () => {
  // The only name that fits "t" comes ninth, behind eight that don't. Its absence shows that the
  // lookup doesn't go through the whole answer to find the best match.
  const files = [...Array.from({ length: 8 }, (_, number) => `a${number}`), "t"].map((relative) => ({
    relative,
  }));
  const host = { request: async () => ({ files, discovery: { resolved: [] } }) };
  const session = { folder: { peek: () => "/shop" } };
  const found = await suggestionsFor(host as never, session as never, { kind: "file", start: 0, query: "t" });
  expect(found.map(({ label }) => label)).not.toContain("t");
});

test("a subagent comes before a file only if its name begins with what was typed", async () => {
  const files = ["README.md", ".gitignore"].map((relative) => ({ relative }));
  const source = { scope: "preset" };
  // "pr-review" is put first on purpose of the check: "release" can only lead the result by its
  // beginning. "README.md" also shows that case doesn't matter.
  const resolved = ["pr-review", "release"].map((name) => ({ name, enabled: true, description: "", source }));
  const host = { request: async () => ({ files, discovery: { resolved } }) };
  const session = { folder: { peek: () => "/shop" } };
  const found = await suggestionsFor(host as never, session as never, {
    kind: "file",
    start: 0,
    query: "re",
  });
  expect(found.map(({ label }) => label)).toEqual(["release", "README.md", "pr-review", ".gitignore"]);
});

test("Enter sends as the settings say, and never while an input method composes", () => {
  const enter = {
    key: "Enter",
    keyCode: 13,
    isComposing: false,
    shiftKey: false,
    ctrlKey: false,
    metaKey: false,
    altKey: false,
  };
  // Each case changes the plain Enter above and names the results for "enter" and "mod-enter".
  // Shift+Enter sends under neither setting. Browsers report key code 229 for a key that an input
  // method handles, so it must not send even when isComposing is false.
  const cases: [Partial<typeof enter>, enter: boolean, modEnter: boolean][] = [
    [{}, true, false],
    [{ ctrlKey: true }, false, true],
    [{ metaKey: true }, false, true],
    [{ shiftKey: true }, false, false],
    [{ isComposing: true }, false, false],
    [{ keyCode: 229 }, false, false],
  ];
  for (const [press, ...expected] of cases) {
    const pressed = { ...enter, ...press };
    expect([sendsWith(pressed, "enter"), sendsWith(pressed, "mod-enter")]).toEqual(expected);
  }
});
