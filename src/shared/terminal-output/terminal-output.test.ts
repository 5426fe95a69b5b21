/*
 * Feeds raw terminal output through the text filter and checks what is built on it: plain text,
 * settled lines and the announced local address. The filter carries its state from chunk to chunk,
 * so a sequence may be split between them. The last table skips the filter and tests the address
 * check alone.
 */
import { expect, test } from "vitest";
import { localPreviewUrlFromChunks, safeLocalPreviewUrl } from "./local-preview-url.ts";
import { MAX_PREVIEW_SNAPSHOT_CHARS, plainTerminalText, settledTerminalText } from "./terminal-text.ts";

test.each([
  ["colours", ["\u001b[1;32mready\u001b[0m"], "ready"],
  ["a link keeps its text", ["\u001b]8;;http://a\u0007here\u001b]8;;\u001b\\!"], "here!"],
  ["a sequence across chunks", ["a\u001b", "[3", "1mb"], "ab"],
  ["eight-bit controls", ["\u009b31ma\u009dtitle\u009cb"], "ab"],
  ["a bell ends only titles and links", ["\u001bPx\u0007y\u001b\\z"], "z"],
  ["a character set", ["\u001b(Ba"], "a"],
  ["a cancelled sequence", ["\u001b[3\u0018a"], "a"],
  ["line breaks stay, bells do not", ["a\tb\r\n\u0007\u0000"], "a\tb\r\n  "],
])("plain text: %s", (_name, chunks, text) => expect(plainTerminalText(chunks)).toBe(text));

// The search for the last carriage return skips one that ends the line, as it belongs to the CRLF
// break: `10%\r50%\r100%\r` gives `100%\r`.
test("of a line that was written over only the last state is left", () => {
  expect(settledTerminalText("a\r\n\u001b[32m10%\r50%\r100%\u001b[0m\r\nb\r")).toBe("a\r\n100%\r\nb\r");
});

// U+009D would open a title that swallows the rest, so it becomes a space before the filter runs.
test("a quotation mark in a wrong encoding hides nothing", () => {
  expect(settledTerminalText("â€\u009d a\nb")).toBe("â€  a\nb");
});

// The first chunk exceeds twice the limit and is cut to 65,536 at once. The others bring the total
// to exactly 131,072, so only the final slice removes the remaining `a`s.
test("plain text keeps the end of a long output", () => {
  const text = plainTerminalText(["a".repeat(200_000), "b", "c".repeat(MAX_PREVIEW_SNAPSHOT_CHARS - 1)]);
  expect(text).toHaveLength(MAX_PREVIEW_SNAPSHOT_CHARS);
  expect(text.startsWith("bc")).toBe(true);
});

test.each([
  ["➜ Local: \u001b[36mhttp://localhost:\u001b[1m5173\u001b[22m/\u001b[39m", "http://localhost:5173/"],
  ["on http://0.0.0.0:3000/app", "http://localhost:3000/app"],
  ["(see http://127.0.0.1:8080/a(b)).", "http://127.0.0.1:8080/a(b)"],
  ["Open http://localhost:3000. Then go", "http://localhost:3000/"],
  // Since no word follows, the full stop is taken as part of the port, which is then invalid.
  ["Open http://localhost:3000.", null],
  ["http://localhost:1/ and http://[::1]:2/ or http://192.168.0.2:3/", "http://[::1]:2/"],
  [`http://localhost/${"a".repeat(2048)}`, null],
])("announced in %j", (output, url) => expect(localPreviewUrlFromChunks([output])).toBe(url));

// The pattern for 127 addresses would accept 256; it is the URL parser that refuses it.
test.each(["http://me@localhost/", "http://app.localhost/", "http://127.256.0.1/", "ftp://localhost/", ""])(
  "%j is no local web address",
  (candidate) => expect(safeLocalPreviewUrl(candidate)).toBeNull(),
);
