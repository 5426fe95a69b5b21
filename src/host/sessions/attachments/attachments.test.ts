/*
 * Runs the attachment code against real files in a store of its own for each test, from
 * recognising content and measuring images to storing, reading back, sharing and sweeping. Types
 * and sizes are checked on tiny handmade headers, the rest through the folders and the list of
 * owners left on disk. The tests of abandoned files depend on the order of their calls, since each
 * claim, share or removal works on the owners recorded by the one before.
 */
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  truncateSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import { basename, join } from "node:path";
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import { temporaryFolder } from "../../files/temporary-folder.fixture.ts";
import { saveRegistry } from "../registry-store.ts";
import {
  attachmentDir,
  attachmentRoot,
  claimAttachments,
  removeAttachments,
  shareAttached,
  shareAttachments,
  sweepAttachments,
} from "./attachment-owners.ts";
import {
  attachmentBytes,
  removeAttachment,
  writeAttachment,
  writeAttachmentFromPath,
} from "./attachment-store.ts";
import { sniffAttachmentMime, sniffDocumentMime } from "./content-sniffer.ts";
import { imageSize } from "./image-size.ts";

const MIB = 1024 * 1024;
const DAY = 24 * 60 * 60 * 1000;
let root: string;
beforeEach(() => {
  root = temporaryFolder();
  vi.stubEnv("VORQ_STORE_ROOT", join(root, "store"));
});
afterEach(() => vi.unstubAllEnvs());

/**
 * Strings are read as latin1 so that each character up to \xff becomes exactly one byte; UTF-8
 * would make two of \x89 and break the signatures.
 */
const bytes = (...parts: (string | number[])[]) =>
  Buffer.concat(
    parts.map((part) => (typeof part === "string" ? Buffer.from(part, "latin1") : Buffer.from(part))),
  );
/**
 * Ends right after the two sizes, 24 bytes in all: 2 * 256 + 128 = 640 wide and 256 + 224 = 480
 * high.
 */
const png = bytes("\x89PNG\r\n\x1a\n\0\0\0\rIHDR", [0, 0, 2, 128, 0, 0, 1, 224]);
const zip = (names: string) => bytes("PK\x03\x04", names);
/**
 * An error without a reason gives undefined, which matches none of the expected outcomes, so an
 * unexpected failure can't pass as a refusal.
 */
const reasonOf = (run: () => unknown) => {
  try {
    run();
  } catch (error) {
    return (error as { reason?: string }).reason;
  }
  return "stored";
};

describe("types by content", () => {
  test.each<[string, Buffer, string | null]>([
    ["png", png, "image/png"],
    ["webp", bytes("RIFF\0\0\0\0WEBP"), "image/webp"],
    ["gif", bytes("GIF89a"), "image/gif"],
    ["pdf", bytes("%PDF-1.7"), "application/pdf"],
    ["archive", zip("a.txt"), "application/zip"],
    ["empty archive", bytes("PK\x05\x06"), "application/zip"],
    ["text", bytes("a\t\x1b[1m\f\r\n\xc3\xa9"), "text/plain"],
    ["latin-1", bytes("caf\xe9"), null],
    ["a bell", bytes("a\x07"), null],
    ["delete", bytes("a\x7f"), null],
    ["nothing", bytes(""), null],
  ])("%s", (_name, content, mime) => expect(sniffAttachmentMime(content)).toBe(mime));

  test("an Office file is known by names at either end of a large one", () => {
    const names = "[Content_Types].xml word/document.xml";
    const filling = "x".repeat(70_000);
    expect(sniffDocumentMime(zip(names))).toMatch(/wordprocessingml/);
    expect(sniffDocumentMime(zip(`${filling}${filling}${names}`))).toMatch(/wordprocessingml/);
    // Here the names lie 70,000 bytes from either end, where a probe of a large file's beginning
    // and end would not see them either.
    expect(sniffDocumentMime(zip(`${filling}${names}${filling}`))).toBeNull();
  });
});

test("image sizes", () => {
  // A JPEG frame gives the height before the width: 0, 7 and then 0, 9 mean 9 wide and 7 high.
  const frame = (marker: number) => [0xff, marker, 0, 11, 8, 0, 7, 0, 9, 3, 0, 0];
  const app0 = [0xff, 0xe0, 0, 4, 1, 2];
  // Marker 0xc4 lies among the frame markers but begins a Huffman table, so it has to be skipped
  // by its length and not read as a size.
  const table = [0xff, 0xc4, 0, 3, 9];
  expect(imageSize(png, "image/png")).toEqual({ width: 640, height: 480 });
  expect(imageSize(png.subarray(0, 23), "image/png")).toBeNull();
  // GIF stores the low byte first: 3 + 1 * 256 = 259.
  expect(imageSize(bytes("GIF89a", [3, 1, 4, 0]), "image/gif")).toEqual({ width: 259, height: 4 });
  for (const marker of [0xc0, 0xc2]) {
    const jpeg = bytes([0xff, 0xd8, ...app0, ...table, ...frame(marker)]);
    expect(imageSize(jpeg, "image/jpeg")).toEqual({ width: 9, height: 7 });
  }
  // A segment's length includes its own two bytes, so 1 is impossible and the search has to give
  // up.
  expect(imageSize(bytes([0xff, 0xd8, 0xff, 0xe0, 0, 1], "x".repeat(20)), "image/jpeg")).toBeNull();
  // `at` is the offset of the size bytes in the whole file; the header and chunk name take the
  // first 16.
  const webp = (chunk: string, at: number, size: number[]) =>
    bytes("RIFF\0\0\0\0WEBP", chunk, "\0".repeat(at - 16), size, "\0\0\0");
  // VP8L packs width and height less one into 14 bits each: 0x4000 has only bit 14 set, so 0 and 1
  // mean 1 by 2. VP8X also stores one less, in three bytes each, while VP8 stores the size itself
  // below two scaling bits, so 0x4005 means 5.
  expect(imageSize(webp("VP8L", 21, [0, 0x40, 0, 0]), "image/webp")).toEqual({ width: 1, height: 2 });
  expect(imageSize(webp("VP8X", 24, [1, 0, 0, 2, 0, 0]), "image/webp")).toEqual({ width: 2, height: 3 });
  expect(imageSize(webp("VP8 ", 26, [5, 0x40, 6, 0]), "image/webp")).toEqual({ width: 5, height: 6 });
});

describe("storing", () => {
  // The content decides the type, so a PNG called photo.txt is stored as .png. The name counts
  // only for the extension of texts, and is shown as given unless it is blank.
  test.each([
    ["notes.md", Buffer.from("# hi"), "a1.md", "notes.md"],
    ["report.pdf", Buffer.from("not one"), "a1.txt", "report.pdf"],
    ["a.b/noextension", Buffer.from("text"), "a1.txt", "a.b/noextension"],
    ["photo.txt", png, "a1.png", "photo.txt"],
    [" ", Buffer.from("text"), "a1.txt", "a1.txt"],
  ])("%s", (name, content, file, shown) => {
    const stored = writeAttachment("draft", content, { name, id: "a1" });
    expect(stored).toMatchObject({ id: "a1", name: shown, bytes: content.length });
    expect(stored.path).toBe(join(attachmentDir("draft"), file));
    expect(readFileSync(stored.path)).toEqual(content);
    expect(statSync(stored.path).mode & 0o777).toBe(0o600);
  });

  test("an id that could be a path is replaced, and no key leaves the root", () => {
    expect(writeAttachment("k", png, { name: "", id: "a/b" }).id).toMatch(/^[0-9a-f-]{36}$/);
    // The replacements run in order: "../x" first becomes "..-x", then the two dots become one
    // dash, which gives "--x".
    expect(["", ".hidden", "a..b", "../x"].map((key) => basename(attachmentDir(key)))).toEqual([
      "unkeyed",
      "-hidden",
      "a-b",
      "--x",
    ]);
  });

  // The third value is the length to which the file is stretched with zeros, or 0 to leave it as
  // written. The text has 81 bytes a line, over 11 million in all, and its two-byte characters may
  // be cut where a probe ends.
  test.each<[string, Buffer, number, string]>([
    ["an empty file", Buffer.alloc(0), 0, "empty"],
    ["a large image", png, 12 * MIB, "too-large"],
    ["a large text", Buffer.from(`${"é".repeat(40)}\n`.repeat(140_000)), 0, "too-large"],
    ["a large archive", zip("a"), 12 * MIB, "stored"],
    ["large noise", Buffer.from([0, 1, 2]), 12 * MIB, "unsupported"],
    ["a huge archive", zip("a"), 201 * MIB, "too-large"],
  ])("%s from a path", (_name, content, size, reason) => {
    const source = join(root, "source");
    writeFileSync(source, content);
    if (size > 0) truncateSync(source, size);
    expect(reasonOf(() => writeAttachmentFromPath("k", source, { name: "f" }))).toBe(reason);
  });

  test.runIf(existsSync("/dev/full"))("a full disk keeps no part of a file", () => {
    mkdirSync(attachmentDir("k"), { recursive: true });
    // Writing follows the link to a device that always reports a full disk, while the cleanup
    // removes the link itself.
    symlinkSync("/dev/full", join(attachmentDir("k"), "a1.png"));
    expect(reasonOf(() => writeAttachment("k", png, { name: "", id: "a1" }))).toBe("write-failed");
    expect(readdirSync(attachmentDir("k"))).toEqual([]);
  });

  test("two hundred files fill a conversation", () => {
    const store = (id: string) => writeAttachment("k", png, { name: "", id });
    for (let index = 0; index < 200; index++) store(`${index}`);
    // The folder is counted before anything is written, so even an id that is already there is
    // refused.
    expect(reasonOf(() => store("0"))).toBe("session-full");
  });
});

test("only stored files are read back or removed", () => {
  const outside = join(root, "outside.png");
  writeFileSync(outside, png);
  const image = writeAttachment("k", png, { name: "" }).path;
  const text = writeAttachment("k", Buffer.from("text"), { name: "" }).path;
  expect(attachmentBytes(image)).toEqual({ data: png, mime: "image/png" });
  expect(attachmentBytes(text)?.mime).toBe("text/plain");
  // This leads to the PNG written above, which exists and is readable: it is refused for its place
  // alone.
  expect(attachmentBytes(join(attachmentRoot(), "../../outside.png"))).toBeUndefined();
  // The path in a conversation from another home folder.
  expect(attachmentBytes(`/home/before${image.slice(root.length)}`)?.mime).toBe("image/png");
  removeAttachment(outside);
  removeAttachment(image);
  expect([existsSync(outside), existsSync(image)]).toEqual([true, false]);
});

describe("abandoned files", () => {
  // The age is that of the folder, and storing a file renews it, so it is set back after the
  // write. The sweep at a process's first write can't disturb this, as it runs before that write
  // makes its folder.
  const keep = (key: string) => {
    writeAttachment(key, png, { name: "" });
    const old = new Date(Date.now() - 31 * DAY);
    utimesSync(attachmentDir(key), old, old);
  };
  const kept = (...keys: string[]) => keys.filter((key) => existsSync(attachmentDir(key)));

  test("go after thirty days, unless a session owns them, also under its earlier ids", () => {
    saveRegistry({ s2: { cwd: "/a", title: "t", createdAt: 0, updatedAt: 0 } });
    for (const key of ["d1", "s1", "s2", "gone"]) keep(key);
    writeAttachment("young", png, { name: "" });
    // Claims add up: d1 passes to s1, then both d1 and s1 pass to s2, the only session in the
    // registry. "gone" belongs to "closed", which isn't registered, so it alone is swept; "young"
    // has no session either but is too recent.
    claimAttachments("d1", "s1");
    claimAttachments("s1", "s2");
    claimAttachments("gone", "closed");
    expect(sweepAttachments()).toBe(1);
    expect(kept("d1", "s1", "s2", "gone", "young")).toEqual(["d1", "s1", "s2", "young"]);
    // The entry for "gone" went with its folder, and s2 needs none because a folder without an
    // entry belongs to its own name.
    expect(JSON.parse(readFileSync(join(attachmentRoot(), ".owners.json"), "utf8"))).toEqual({
      d1: "s2",
      s1: "s2",
    });
    // All three folders now list s2 and branch, so removing s2 leaves them to branch. Removing the
    // last owner deletes them at once, whatever their age.
    shareAttachments("s2", "branch");
    removeAttachments("s2");
    expect(kept("d1", "s1", "s2")).toEqual(["d1", "s1", "s2"]);
    removeAttachments("branch");
    expect(kept("d1", "s1", "s2", "young")).toEqual(["young"]);
  });

  test("stay for a session whose request names them, also when the one that had them first is deleted", () => {
    const { path } = writeAttachment("d1", png, { name: "" });
    claimAttachments("d1", "first");
    // The folder is found from the path, not from its owner: d1 is then shown by both "first" and
    // "second".
    shareAttached([{ path }], "second");
    removeAttachments("first");
    expect(kept("d1")).toEqual(["d1"]);
    removeAttachments("second");
    expect(kept("d1")).toEqual([]);
  });

  test("stay while the registry, their session in it, or their owners can't be read", () => {
    keep("s1");
    const registry = join(root, "store/sessions.json");
    writeFileSync(registry, "{");
    expect(sweepAttachments()).toBe(0);
    writeFileSync(registry, JSON.stringify({ s1: { harness: "of a later version" } }));
    expect(sweepAttachments()).toBe(0);
    // A missing registry counts as one without sessions, so from here only the unreadable list of
    // owners protects the folder. The last sweep, with both files missing, shows that it was old
    // enough all along.
    rmSync(registry);
    const owners = join(attachmentRoot(), ".owners.json");
    writeFileSync(owners, "");
    expect(sweepAttachments()).toBe(0);
    rmSync(owners);
    expect(sweepAttachments()).toBe(1);
  });
});
