/*
 * Checks the limits on the pictures of a message, and that sending waits for pictures still being
 * read. One chat goes through all the steps, so each count builds on the one before. The browser's
 * image decoder and file reader are stubs, and problems are matched by their Portuguese words.
 */
import { afterEach, expect, test, vi } from "vitest";
import { MAX_CHAT_IMAGE_BYTES } from "../../../shared/chat/chat.ts";
import type { Host } from "../../host/bridge.ts";
import { type Chat, newChat } from "../../store/chats/chat.ts";
import type { KeptDrafts } from "../../store/kept/kept-drafts.ts";
import { NOTHING_WRITTEN } from "../../store/writing/writing.ts";
import { attach, send } from "./pictures.ts";

afterEach(() => vi.unstubAllGlobals());

test("a message takes as many pictures as reach the model with it", async () => {
  vi.stubGlobal("createImageBitmap", async () => ({ width: 1, height: 1, close: () => {} }));
  vi.stubGlobal(
    "FileReader",
    class {
      result = "";
      onload = () => {};
      async readAsDataURL(file: Blob) {
        const bytes = Buffer.from(await file.arrayBuffer());
        this.result = `data:image/png;base64,${bytes.toString("base64")}`;
        this.onload();
      }
    },
  );
  const picture = (size: number) => new File([new Uint8Array(size)], "a.png", { type: "image/png" });
  const host = { request: async () => ({}) } as unknown as Host;
  const chat = newChat(null, host, {
    draftOf: () => NOTHING_WRITTEN,
    keepDraft: () => {},
  } as unknown as KeptDrafts);
  // Together the two are exactly as large as the limit, which is still accepted; one more byte is
  // then refused and the count stays at two.
  await attach(chat, [picture(MAX_CHAT_IMAGE_BYTES - 1), picture(1)]);
  expect([chat.images.value.length, chat.problem.value]).toEqual([2, null]);
  await attach(chat, [picture(1)]);
  expect([chat.images.value.length, chat.problem.value]).toEqual([2, expect.stringMatching(/^Juntas/)]);
  // Files are judged one by one: the notes are refused, and the empty picture is still added.
  await attach(chat, [new File(["# Notes"], "notes.md"), picture(0)]);
  expect([chat.images.value.length, chat.problem.value]).toEqual([3, expect.stringMatching(/^Só imagens/)]);

  // What is sent while pictures are being read waits for them, and stays if one can't be added.
  const sent: number[] = [];
  const chats = { send: async ({ images }: Chat) => void sent.push(images.value.length) };
  void attach(chat, [picture(0)]);
  await send(chats, chat);
  void attach(chat, [new File(["# Notes"], "notes.md")]);
  await send(chats, chat);
  // Only the first message is sent, with three pictures and the new one.
  expect(sent).toEqual([4]);
});
