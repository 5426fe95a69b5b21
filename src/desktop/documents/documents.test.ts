/*
 * Checks document previews against built files: package validation, cell references, path rules,
 * the reader and the local server for viewer frames. The fixture composes Office files in memory,
 * with false header fields where a case needs them. The reader and server tests write files, links
 * and a pipe into a temporary folder instead. Those two run as ordered stories, since later steps
 * rely on the frames, file times and sizes that earlier ones left.
 */
import { execFileSync } from "node:child_process";
import { appendFileSync, mkdirSync, symlinkSync, truncateSync, utimesSync, writeFileSync } from "node:fs";
import { request } from "node:http";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { temporaryFolder } from "../../host/files/temporary-folder.fixture.ts";
import type { SessionRegistryEntry } from "../../host/sessions/registry-entry.ts";
import { canPreviewDocumentPath, documentKind } from "../../shared/documents/documents.ts";
import { type Bounds, checkReferences } from "./cell-references.ts";
import {
  type PackedPart,
  packParts,
  pdfFile,
  sheetParts,
  slideParts,
  wordParts,
} from "./office-file.fixture.ts";
import { validatePackage } from "./office-package.ts";
import type { OfficeKind } from "./package-entries.ts";
import { PreviewOrigin } from "./preview-origin.ts";
import { PreviewReader } from "./preview-reader.ts";

const verdict = (file: Buffer, kind: OfficeKind = "docx") =>
  validatePackage(file, kind).then(
    () => "sound",
    (error: Error) => error.message,
  );

/**
 * The Word parts take indexes 0 to 2, and packParts compresses the even ones. A first added part
 * is therefore stored as it is, and a second one, at index 4, is compressed.
 */
const word = (...more: PackedPart[]) => packParts([...wordParts("x"), ...more]);
const part = (name: string, data: string | Buffer, claims?: PackedPart["claims"]): PackedPart => ({
  name,
  data,
  ...(claims && { claims }),
});

/**
 * Holds a signature and the start of the first chunk, as far as the size check reads; the rest
 * stays zero.
 */
function png(width: number, height: number): Buffer {
  const bytes = Buffer.alloc(64);
  Buffer.from("89504e470d0a1a0a0000000d49484452", "hex").copy(bytes);
  bytes.writeUInt32BE(width, 16);
  bytes.writeUInt32BE(height, 20);
  return bytes;
}
/**
 * Ten bytes, the fewest from which the size check reads a GIF. The width fills a single byte, so
 * it must stay below 256.
 */
const gif = (width: number) => Buffer.concat([Buffer.from("GIF89a"), Buffer.from([width, 0, 1, 0])]);
/**
 * A segment of another type comes first, so the scan must step over it to find height 0x0010 and
 * width 0x0020, a picture of 32 by 16.
 */
const jpeg = Buffer.from("ffd8ffe00004aaaaffc0000b080010002003000000", "hex");
const webp = Buffer.concat([
  Buffer.from("RIFF\0\0\0\0WEBPVP8X"),
  Buffer.from("0a00000000000000070000070000", "hex"),
]);
/**
 * A ZIP extra field that gives the part a second name: tag, length of what follows, version,
 * checksum of the name in the header, then the name. Lengths are counted in characters, so the
 * name must be ASCII.
 */
const unicodePath = (name: string, crc: number) => {
  const extra = Buffer.alloc(9 + name.length);
  extra.writeUInt16LE(0x7075);
  extra.writeUInt16LE(5 + name.length, 2);
  extra[4] = 1;
  extra.writeUInt32LE(crc, 5);
  extra.write(name, 9);
  return extra;
};

// The empty part "b" moves "a" to an even index and so has it compressed; its claimed size may
// then differ from the packed one without contradiction. 0xe8b7be43 is the CRC-32 of "a", so the
// two rows with an extra field differ in the second name alone. The five parts of 2 ** 24 bytes
// state their true sizes, 80 MiB together. 4000 by 4000 makes 16,000,000 pixels and passes; 4001
// by 4000 makes 16,004,000 and fails.
test.each<[name: string, file: () => Buffer, outcome: string, kind?: OfficeKind]>([
  ["a document", () => word(), "sound"],
  ["a workbook", () => packParts(sheetParts([["a", 1, "=SUM(A:A)"]])), "sound", "xlsx"],
  [
    "a presentation with chart data",
    () => packParts([...slideParts(["x"]), part("ppt/embeddings/a.xlsx", "")]),
    "sound",
    "pptx",
  ],
  ["a comment at the end", () => packParts(wordParts("x"), "by hand"), "sound"],
  ["a folder entry", () => word(part("word/media/", "")), "sound"],
  ["bytes behind the end", () => Buffer.concat([word(), Buffer.from("x")]), "invalid-format"],
  ["another kind of document", () => word(), "invalid-format", "xlsx"],
  ["an encrypted part", () => word(part("a", "a", { flags: 1 })), "invalid-format"],
  ["two parts of one name", () => word(part("a", "a"), part("a", "b")), "invalid-format"],
  ["two names of one part", () => word(part("a", "a", { localName: "b" })), "invalid-format"],
  [
    "a hidden second name",
    () => word(part("a", "a", { extra: unicodePath("b", 0xe8b7be43) })),
    "invalid-format",
  ],
  ["the name said twice", () => word(part("a", "a", { extra: unicodePath("a", 0xe8b7be43) })), "sound"],
  ["a name that climbs", () => word(part("../a", "a")), "invalid-format"],
  ["a wrong checksum", () => word(part("a", "a", { crc: 1 })), "invalid-format"],
  ["more than it says", () => word(part("b", ""), part("a", "aaaa", { expanded: 1 })), "invalid-format"],
  ["a huge part", () => word(part("b", ""), part("a", "a", { expanded: 2 ** 24 + 1 })), "resource-limit"],
  [
    "a part that unpacks without end",
    () =>
      packParts([
        part("a", Buffer.alloc(2 ** 24)),
        ...[1, 2, 3, 4].map((n) => part(`${n}`, Buffer.alloc(2 ** 24))),
      ]),
    "resource-limit",
  ],
  ["macros", () => word(part("word/vbaProject.bin", "x")), "unsupported-format"],
  ["another document inside", () => word(part("word/embeddings/a.xlsx", "x")), "unsupported-format"],
  ["an entity", () => word(part("a.xml", '<!DOCTYPE a [<!ENTITY b "c">]><a/>')), "invalid-format"],
  ["an entity in a comment", () => word(part("a.xml", "<!-- <!ENTITY --><a/>")), "sound"],
  ["an open element", () => word(part("a.xml", "<a><b></a>")), "invalid-format"],
  ["an attribute said twice", () => word(part("a.xml", "<a b='>' b=''/>")), "invalid-format"],
  ["a tag without end", () => word(part("a.xml", `<a b="${"x".repeat(70_000)}"/>`)), "resource-limit"],
  ["too many elements", () => word(part("a.xml", `<a>${"<b/>".repeat(500_000)}</a>`)), "resource-limit"],
  ["very deep elements", () => word(part("a.xml", "<a>".repeat(100_000) + "</a>".repeat(100_000))), "sound"],
  ["a picture", () => word(part("word/media/a.png", png(4000, 4000))), "sound"],
  ["other pictures", () => word(part("a.gif", gif(1)), part("b.jpg", jpeg), part("c.webp", webp)), "sound"],
  ["a picture too large to draw", () => word(part("word/media/a", png(4001, 4000))), "resource-limit"],
  ["a picture without width", () => word(part("a.gif", gif(0))), "invalid-format"],
  ["a drawing that may hold scripts", () => word(part("word/media/a.svg", "<svg/>")), "unsupported-format"],
  [
    "a declared picture that is none",
    () =>
      word(
        part(
          "word/_rels/document.xml.rels",
          `<Relationships><Relationship Type="x/image" Target="a.bin"/></Relationships>`,
        ),
        part("word/a.bin", "x"),
      ),
    "unsupported-format",
  ],
])("%s", async (_, file, outcome, kind) => {
  expect(await verdict(file(), kind)).toBe(outcome);
});

// Column letters count in base 26: AMJ is 1 * 676 + 13 * 26 + 10 = 1024 and passes, AMK is 1025
// and fails. J25000 spans 250,000 cells and passes, J25001 spans 250,010 and fails. An A:A inside
// a quoted sheet name or a string must not count. LOG10 alone, in strict mode, reads as column
// 8509; before a parenthesis, in lenient mode, it names no cell.
test.each<[text: string, outcome: Bounds | string, mode?: "lenient"]>([
  ["A1:J25000", { row: 25_000, column: 10 }],
  ["J25001", "resource-limit"],
  ["AMJ1", { row: 1, column: 1024 }],
  ["AMK1", "resource-limit"],
  ["A100001", "resource-limit"],
  ["A0", "invalid-format"],
  ["'It''s A:A'!$B$2", { row: 2, column: 2 }],
  ['[1]Março!B2,"A:A"', { row: 2, column: 2 }],
  ["Sheet1!$A:$A", "resource-limit", "lenient"],
  ["LOG10(B2)", { row: 2, column: 2 }, "lenient"],
  ["LOG10", "resource-limit"],
  ["TOTAL2026", { row: 0, column: 0 }, "lenient"],
  ["&#65;1", { row: 1, column: 1 }],
  ["&#0;", "invalid-format"],
  ["a".repeat(60_000), { row: 0, column: 0 }, "lenient"],
  ["'".repeat(59_999), { row: 0, column: 0 }, "lenient"],
])("the cells that %s names", (text, outcome, mode = undefined) => {
  // checkReferences writes its result into this object, so each case needs its own, starting at
  // zero.
  const bounds = { row: 0, column: 0 };
  const check = () => checkReferences(text, bounds, mode ?? "strict");
  if (typeof outcome === "string") expect(check).toThrow(outcome);
  else {
    check();
    expect(bounds).toEqual(outcome);
  }
});

test("which paths can name a document", () => {
  expect(["a.PDF", "a.xlsm", "b/a.tsv", "a.zip", "pdf"].map(documentKind)).toEqual([
    ...["pdf", "xlsx", "csv", undefined, undefined],
  ]);
  // The last path has 4092 + 4 = 4096 characters and passes; the same pattern in the bad list has
  // 4097.
  const good = ["C:\\a.pdf", "/a b/ü.docx", `${"a".repeat(4092)}.pdf`];
  const bad = [
    "//host/a.pdf",
    "\\/a.pdf",
    "file:a.pdf",
    "C:a.pdf",
    "a\n.pdf",
    `${"a".repeat(4093)}.pdf`,
    "a.txt",
  ];
  expect([...good, ...bad].filter(canPreviewDocumentPath)).toEqual(good);
});

test("documents are read from the session's folder, in one state, and nothing else is", async () => {
  // The session's folder lies one level down, which leaves room beside it for a file that is
  // outside the session but still temporary.
  const cwd = join(temporaryFolder(), "project");
  mkdirSync(join(cwd, "folder.pdf"), { recursive: true });
  const entry = { cwd, title: "", createdAt: 0, updatedAt: 0 } satisfies SessionRegistryEntry;
  // One entry names a harness and one has a relative folder. Both must count as unavailable,
  // unlike an id without an entry, which is unknown.
  const entries: Record<string, SessionRegistryEntry> = {
    here: entry,
    cloud: { ...entry, harness: "vorq-cloud" },
    nowhere: { ...entry, cwd: "remote" },
  };
  const reader = new PreviewReader((id) => entries[id]);
  const read = (path: string, sessionId = "here", revision?: string) =>
    reader.read({ sessionId, path, ...(revision && { revision }) });
  const outcome = async (...of: Parameters<typeof read>) => {
    const result = await read(...of);
    return result.status === "error" ? result.code : result.status;
  };
  writeFileSync(join(cwd, "a.pdf"), pdfFile(["x"]));
  writeFileSync(join(cwd, "bad.pdf"), "%PDF-1.7%");
  writeFileSync(join(cwd, "a.csv"), "\ufeffa,b\n");
  writeFileSync(join(cwd, "bad.csv"), Buffer.from([0x61, 0xff]));
  // The same eight bytes under two names: .xls is refused for its kind, .xlsx for its content.
  writeFileSync(join(cwd, "old.xls"), Buffer.from("d0cf11e0a1b11ae1", "hex"));
  writeFileSync(join(cwd, "old.xlsx"), Buffer.from("d0cf11e0a1b11ae1", "hex"));
  writeFileSync(join(cwd, "large.csv"), "");
  truncateSync(join(cwd, "large.csv"), 8 * 1024 * 1024 + 1);
  writeFileSync(join(cwd, "../secret.csv"), "x");
  symlinkSync("../secret.csv", join(cwd, "out.csv"));
  symlinkSync("a.csv", join(cwd, "link.csv"));
  // Opening a pipe for reading normally waits for a writer, so the reader must turn it away
  // without hanging.
  execFileSync("mkfifo", [join(cwd, "pipe.csv")]);

  // The answer keeps the link's own path and name, not those of the file it leads to.
  expect(await read("link.csv")).toMatchObject({
    status: "ready",
    path: join(cwd, "link.csv"),
    name: "link.csv",
  });
  // Reads go one after another, because a third at the same time would be answered with busy. No
  // a.zip is ever written, so its invalid-format must come from the extension, before the disk is
  // asked; gone.pdf gets as far as not-found.
  for (const [path, code] of Object.entries({
    "bad.pdf": "invalid-format",
    "bad.csv": "invalid-format",
    "old.xls": "unsupported-format",
    "old.xlsx": "invalid-format",
    "large.csv": "too-large",
    "../secret.csv": "outside-workspace",
    "out.csv": "outside-workspace",
    "folder.pdf": "not-file",
    "pipe.csv": "not-file",
    "gone.pdf": "not-found",
    "a.pdf/a.pdf": "not-found",
    "a.zip": "invalid-format",
    "//a.pdf": "invalid-request",
  })) {
    expect([path, await outcome(path)]).toEqual([path, code]);
  }
  expect(await outcome("a.pdf", "cloud")).toBe("unavailable-session");
  expect(await outcome("a.pdf", "nowhere")).toBe("unavailable-session");
  expect(await outcome("a.pdf", "unknown")).toBe("unknown-session");
  expect(await outcome("a.pdf", "a\tb")).toBe("invalid-request");

  const first = await read("a.pdf");
  if (first.status !== "ready") throw new Error(first.status);
  expect(await outcome("a.pdf", "here", first.revision)).toBe("unchanged");
  // The modification time changes and the content does not, which must be enough to make the old
  // revision stale.
  utimesSync(join(cwd, "a.pdf"), 1, 1);
  expect(await outcome("a.pdf", "here", first.revision)).toBe("ready");
  // All three start before the first is awaited: two may run, and the third is turned away.
  const together = [outcome("a.pdf"), outcome("a.pdf"), outcome("a.pdf")];
  expect(await Promise.all(together)).toEqual(["ready", "ready", "busy"]);
  // At 20 MiB the read lasts long enough for the timer's appends to land in the middle of it.
  truncateSync(join(cwd, "a.pdf"), 20 * 1024 * 1024);
  const growing = outcome("a.pdf");
  const growth = setInterval(() => appendFileSync(join(cwd, "a.pdf"), "x"));
  expect(await growing).toBe("file-changed");
  clearInterval(growth);
});

test("the viewer's files are served to its own frames alone", async () => {
  const folder = join(temporaryFolder(), "viewer");
  mkdirSync(join(folder, "assets"), { recursive: true });
  writeFileSync(join(folder, "index.html"), "<!doctype html>");
  writeFileSync(join(folder, "viewer.js"), "1");
  writeFileSync(join(folder, "assets/font.woff2"), "f");
  writeFileSync(join(folder, "../secret.json"), "{}");
  symlinkSync("../../secret.json", join(folder, "assets/out.json"));
  const origin = new PreviewOrigin(folder);
  // Frees the port even when an expectation fails. The test also stops the origin itself, so
  // stopping again must work.
  onTestFinished(() => origin.stop());
  // Both registrations begin before a server listens, and the equal ports show that they share
  // one.
  const [frame, other] = await Promise.all([origin.register("1"), origin.register("1")]);
  const { url } = frame;
  const base = url.replace("index.html", "");
  const port = new URL(url).port;
  expect(new URL(other.url).port).toBe(port);
  // Sends requests that a browser would tidy up. The path is cut out by a pattern, not parsed, so
  // dot segments reach the server. Headers are a flat list, so Host can be doubled, and setHost
  // keeps Node from adding a missing one.
  const ask = (address: string, headers: string[] = ["Host", `127.0.0.1:${port}`], method = "GET") =>
    new Promise<{ status: number | undefined; headers: object }>((done, fail) => {
      const path = address.replace(/^http:\/\/[^/]+/, "");
      const asked = request({ port, host: "127.0.0.1", path, method, headers, setHost: false }, (answer) => {
        answer.resume();
        done({ status: answer.statusCode, headers: answer.headers });
      });
      asked.on("error", fail);
      asked.end();
    });
  const host = ["Host", `127.0.0.1:${port}`];
  // A sandboxed frame without an origin of its own sends the word null.
  const answer = await ask(url, [...host, "Origin", "null"]);
  expect(answer.status).toBe(200);
  expect(answer.headers).toMatchObject({
    "content-security-policy": expect.stringContaining("sandbox allow-scripts"),
    "connection-allowlist": `("${base}*");webrtc=block`,
  });
  expect(answer.headers).not.toHaveProperty("access-control-allow-origin");
  expect((await ask(`${base}viewer.js`, [...host, "Origin", "null"])).headers).toMatchObject({
    "access-control-allow-origin": "null",
  });
  expect((await ask(`${base}assets/font.woff2`)).headers).toMatchObject({ "content-type": "font/woff2" });
  // Whatever the reason for the refusal, the status is the same 404, so it does not tell a caller
  // which rule was broken.
  for (const refused of [
    ask(`${url}?a`),
    ask(url.toUpperCase()),
    ask(`${base}assets/out.json`),
    ask(`${base}assets/../index.html`),
    ask(`${base}assets/A.PNG`),
    ask(url, []),
    ask(url, [...host, ...host]),
    ask(url, ["Host", `localhost:${port}`]),
    ask(url, [...host, "Origin", "http://elsewhere.test"]),
    ask(url, host, "POST"),
  ]) {
    expect((await refused).status).toBe(404);
  }
  expect([url, `${url}#a`, `${base}viewer.js`].map((address) => origin.isUrl(address))).toEqual([
    true,
    false,
    false,
  ]);
  origin.release(frame.id);
  expect(origin.isUrl(url)).toBe(false);
  expect((await ask(url)).status).toBe(404);
  // One frame of owner 1 is left after the release, so three more make four, and the next is
  // refused.
  await Promise.all([1, 2, 3].map(() => origin.register("1")));
  await expect(origin.register("1")).rejects.toThrow("for this owner");
  await expect(origin.register(" ")).rejects.toThrow("Invalid");
  // The owner goes before the promise settles, which must reject it, or the frame would outlive
  // its owner.
  const late = origin.register("2");
  origin.releaseOwner("2");
  await expect(late).rejects.toThrow("released");
  await origin.stop();
  expect(origin.isUrl(other.url)).toBe(false);
  const starting = origin.register("1");
  await origin.stop();
  await expect(starting).rejects.toThrow("stopped");
});
