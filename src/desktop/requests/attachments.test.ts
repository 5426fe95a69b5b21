/*
 * Exercises the attach, show and save handlers against real files in a temporary store, with a
 * fake shell in place of the dialogs. Each test builds its handlers through the start helper,
 * except the last, which supplies its own chat image. Files are attached first, and the returned
 * paths then drive the later requests, so the checks cover both the answers and what is left on
 * disk.
 */
import { existsSync, readFileSync, truncateSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, expect, test, vi } from "vitest";
import { setLogSink } from "../../host/diagnostics/log.ts";
import { temporaryStore } from "../../host/files/temporary-folder.fixture.ts";
import type { StoredAttachment } from "../../host/sessions/attachments/attachment-store.ts";
import { setLanguage } from "../../shared/language/ui-language.ts";
import type { Dialogs } from "../../shell/contract.ts";
import { createFakeShell } from "../../shell/fake-shell.ts";
import { attachmentRequests } from "./attachments.ts";

/**
 * A few leading bytes are enough here, since the type is told from the content and nothing decodes
 * the picture.
 */
const JPEG = Buffer.from("ffd8ffe0", "hex");
const GIF = Buffer.from("GIF89a");

let root: string;
// The store has to be fresh because the tests reuse keys and ids, and the language is fixed
// because messages are compared in English.
beforeEach(() => {
  root = temporaryStore();
  setLogSink(() => {});
  setLanguage("en");
});

function start(dialogs: Partial<Dialogs> = {}) {
  const shell = createFakeShell({ dialogs });
  const requests = attachmentRequests({ shell });
  // Later params override the defaults. The cast claims both fields, though an answer carries
  // either an attachment or an error.
  const attach = (params: object) => {
    const answer = requests["app/agent/attach"]({ key: "mine", name: "note.txt", ...params });
    return answer as { attachment: StoredAttachment } & { error: string };
  };
  return { shell, requests, attach };
}

const base64 = (content: string | Buffer) => Buffer.from(content).toString("base64");

// The key decides ownership: a path in another conversation's folder is left alone, even when it
// is named in replaces.
test("a file takes the place of one of the same conversation, and of no other", () => {
  const { attach } = start();
  const { path: theirs } = attach({ key: "theirs", id: "x", dataBase64: base64("hers") }).attachment;
  const { path: first } = attach({ id: "a", dataBase64: base64("one") }).attachment;
  const { path: second } = attach({ id: "b", dataBase64: base64("two"), replaces: first }).attachment;
  expect([existsSync(first), existsSync(second)]).toEqual([false, true]);
  // The second path begins in the folder of "mine" but resolves into "theirs"; it is put together
  // as a string because join would collapse the dots. The third is the very file being written,
  // which must survive its own replacement.
  for (const replaces of [theirs, `${join(root, "attachments", "mine")}/../theirs/x.txt`, second]) {
    // Reusing id "b" writes to the same path as before, which is why second holds "three" at the
    // end.
    attach({ id: "b", dataBase64: base64("three"), replaces });
  }
  expect(readFileSync(theirs, "utf8")).toBe("hers");
  expect(readFileSync(second, "utf8")).toBe("three");
});

test("only files too large to be sent are read from the machine", () => {
  const { attach } = start();
  const sourcePath = join(root, "archive.zip");
  writeFileSync(sourcePath, "PK\x03\x04");
  // Four bytes are below the limit, so the path is refused and the caller gets only the general
  // message.
  expect(attach({ sourcePath }).error).toBe("The file could not be attached.");
  // Truncating to a greater length pads the file with zeros, so it passes the size limit while its
  // first bytes still mark it as a zip.
  truncateSync(sourcePath, 11 * 1024 * 1024);
  expect(attach({ sourcePath, name: "archive.zip" }).attachment).toMatchObject({ mime: "application/zip" });
  writeFileSync(sourcePath, "%PDF-1.7\n");
  truncateSync(sourcePath, 11 * 1024 * 1024);
  expect(attach({ sourcePath }).error).toBe("That file is too large.");
  expect(attach({}).error).toBe("That file is empty.");
});

test("only a large image comes apart from the messages, which it would hold up", async () => {
  const { attach, requests } = start();
  // The fake answers with the byte count, which makes the expected bytesId equal to the image
  // length, 100,006.
  const page = { sendBytes: vi.fn(async (bytes: Buffer) => bytes.length) };
  const show = (image: Buffer | string) => {
    const { path } = attach({ dataBase64: base64(image) }).attachment;
    return requests["app/agent/attachment"]({ path }, page);
  };
  expect(await show(GIF)).toEqual({ dataUrl: `data:image/gif;base64,${base64(GIF)}` });
  const large = Buffer.concat([GIF, Buffer.alloc(100_000)]);
  expect(await show(large)).toEqual({ dataUrl: "data:image/gif;base64,", bytesId: large.length });
  // When sending the bytes fails, the same image must still arrive, whole, inside the data URL.
  page.sendBytes.mockRejectedValue(new Error("The browser can't read temporary files."));
  expect(await show(large)).toEqual({ dataUrl: `data:image/gif;base64,${base64(large)}` });
  expect(await show("text")).toEqual({ dataUrl: null });
});

test("an image is saved under its own type where the person says", async () => {
  const offered: string[] = [];
  // One answer for each dialog, in order: a usable path, a cancellation, and a path in a folder
  // that doesn't exist.
  const chosen: (string | undefined)[] = [join(root, "saved"), undefined, join(root, "no", "folder")];
  const { shell, requests, attach } = start({
    saveFile: async ({ name, extension }) => {
      offered.push(`${name} ${extension}`);
      return chosen.shift();
    },
  });
  const { path: jpeg } = attach({ id: "shot", dataBase64: base64(JPEG) }).attachment;
  const { path: gif } = attach({ id: "move", dataBase64: base64(GIF) }).attachment;
  const save = (params: object) => requests["app/image/save"]({ ...params });

  expect(await save({ path: jpeg })).toEqual({ ok: true, canceled: false });
  expect(readFileSync(join(root, "saved"))).toEqual(JPEG);
  expect(await save({ path: gif })).toEqual({ ok: false, canceled: true });
  // No name was passed, so the offered one comes from the stored path: the id plus the extension
  // of the content, not the "note.txt" it was attached under.
  expect(offered).toEqual(["shot.jpg jpg", "move.gif gif"]);

  // The gif uses up the last answer and fails on writing; settings.json is no attachment, so it
  // fails before any save dialog opens.
  for (const path of [gif, join(root, "settings.json")]) {
    expect(await save({ path })).toEqual({ ok: false, canceled: false });
  }
  const texts = shell.calls.map(({ values }) => (values[0] as { text: string }).text);
  expect(texts).toEqual([expect.stringContaining("ENOENT"), expect.stringContaining("moved or deleted")]);
});

// The bytes are a JPEG in each row: "jpeg" is kept as a valid spelling, while "png" or no
// extension gives way to "jpg".
test.each([
  ["shot.jpeg", "jpeg"],
  ["shot.png", "jpg"],
  ["shot", "jpg"],
])("a photo named %s is offered as %s", async (file, extension) => {
  const shell = createFakeShell();
  await attachmentRequests({ shell, chatImage: () => JPEG })["app/image/save"]({ conversationId: "c", file });
  expect(shell.calls[0]?.values[0]).toMatchObject({ name: file, extension, title: "Save image" });
});
