/*
 * Checks which links to sessions are found in a text, and that escapes, code and unacceptable ids
 * keep a link from counting.
 */
import { expect, test } from "vitest";
import { parseSessionReferences, sessionReferenceRanges } from "./session-references.ts";

const link = "[#Plan](#session:abc)";

test("a link names a session and its title", () => {
  // The link begins after the four characters of "see " and is 29 long, hence the end at 33. The
  // later link occurs twice but yields one id.
  const text = `see [#a \\] b](#session:a%2Fb%20c), ${link} and ${link}`;
  expect(sessionReferenceRanges(text)[0]).toEqual({ start: 4, end: 33, sessionId: "a/b c", title: "a ] b" });
  expect(parseSessionReferences(text)).toEqual(["a/b c", "abc"]);
});

test.each([
  ["escaped twice", `\\\\${link}`, 1],
  ["escaped", `\\${link}`, 0],
  ["in a code span", `\`\` ${link} \` \`\``, 0],
  ["after an opening backtick without its end", `\` ${link}`, 1],
  ["after an escaped backtick", `\\\` ${link} \``, 1],
  ["in a fenced block", `a\n  ~~~ts\n${link}\n~~~~ \n`, 0],
  ["after a fenced block", `\`\`\`\ncode\n\`\`\`\n${link}`, 1],
  ["after a fence that never ends", `\`\`\`\n${link}`, 0],
  ["after an empty block, whose end is not seen", `\`\`\`\n\`\`\`\n${link}\n\`\`\`\n${link}`, 1],
])("%s", (_, text, count) => expect(sessionReferenceRanges(text)).toHaveLength(count));

// Ids are judged after decoding: "%20a" becomes " a", which trimming would change, and 257 bytes
// are one above the limit.
test.each(["%", "%20a", "a%00", "__proto__", "a%E2%80%AE", "x".repeat(257), "a b", "a(b)"])(
  "%s is no id",
  (id) => {
    expect(parseSessionReferences(`[#t](#session:${id})`)).toEqual([]);
  },
);

test("a text that only begins links costs no more than its length", () => {
  // The first target fails because of the space before "x"; the search must still reach the real
  // link after 200,000 openings.
  const text = `${"[#".repeat(200_000)}](#session: x) ${link}`;
  expect(parseSessionReferences(text)).toEqual(["abc"]);
});
