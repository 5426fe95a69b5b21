/*
 * Checks what `sendable` makes of a stored conversation for a given model: which pictures, call
 * ids, thoughts and seals it keeps, replaces or drops, and where it adds a note about the day. The
 * first test reuses one conversation of a request, an answer with a call and that call's result,
 * and picks the converted messages by their position.
 */
import { expect, test } from "vitest";
import { type Message, NO_USAGE } from "../conversation/records.ts";
import type { Model } from "../start/config-files.ts";
import { sendable } from "./history.ts";

const model = {
  id: "m",
  provider: "p",
  api: "openai-responses",
  input: ["text", "image"],
} as unknown as Model;
/**
 * Latin-1 gives one byte for each character, so `\xff\xd8\xff` remains the start of a JPEG
 * although the type says PNG. UTF-8 would make two bytes of each.
 */
const picture = (bytes: string) =>
  ({ type: "image", data: Buffer.from(bytes, "latin1").toString("base64"), mimeType: "image/png" }) as const;
const seal = { signature: "s" };
const conversation = [
  { role: "user", content: "Look.", timestamp: 0 },
  {
    ...{ role: "assistant", model: "m", provider: "p", stopReason: "toolUse", usage: NO_USAGE, timestamp: 0 },
    content: [
      { type: "thinking", thinking: "Hm.", seal },
      { type: "toolCall", id: "read:0", name: "read", arguments: {} },
    ],
  },
  {
    ...{ role: "toolResult", toolCallId: "read:0", toolName: "read", isError: false, timestamp: 0 },
    content: [picture("\xff\xd8\xff\xe0 a photo"), picture("version https://git-lfs")],
  },
] as Message[];

test("what was read once never has a server refuse the conversation", () => {
  const [, answer, result] = sendable(conversation, model);
  expect(result?.content).toMatchObject([{ mimeType: "image/jpeg" }, { text: /No picture/ }]);
  // The colon in `read:0` doesn't fit the ids of this protocol, so the call is sent as
  // `call00000`. The seal stays, since the same model and provider wrote the answer.
  expect(answer?.content).toMatchObject([{ seal }, { id: expect.stringMatching(/^[\w-]+$/) }]);

  // Large pictures count several times, since the size of a request is limited.
  const photo = { type: "image", data: `/9j/${"A".repeat(3_800_000)}`, mimeType: "image/jpeg" } as const;
  // Eight of these come to about 30 million characters, so older ones have to become texts.
  const many = { ...conversation[2], content: Array(8).fill(photo) } as Message;
  const [, , photos] = sendable([...conversation.slice(0, 2), many], model);
  expect(JSON.stringify(photos).length).toBeLessThan(20_000_000);

  // For a model with another id the thought is dropped together with its seal, which leaves only
  // the call.
  const [, others, words] = sendable(conversation, { ...model, id: "other", input: ["text"] });
  expect(words?.content).toMatchObject([{ text: /can't see/ }, { text: /No picture/ }]);
  expect(others?.content).toHaveLength(1);
});

test("in a conversation of several days, the model can tell which requests are today's", () => {
  const said = (day: number, content: string): Message => ({
    ...{ role: "user", content },
    timestamp: new Date(2027, 0, day, 12).getTime(),
  });
  // The first message gets no note, since there is no earlier day to compare it with.
  const messages = [said(1, "Begin."), said(1, "Go on."), said(2, "Sum up today.")];
  expect(sendable(messages, model).map(({ content }) => content)).toEqual([
    ...["Begin.", "Go on."],
    ...["[The person went on here on 2027-01-02.]", "Sum up today."],
  ]);
});
