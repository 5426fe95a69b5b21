/*
 * Measures how fast the chat passes on a streamed answer and whether adding a message gets slower
 * as a conversation grows. Both figures run in a temporary store from inStore and end in ratio,
 * which divides the best time of its first function by that of its second. For the stream, a local
 * server plays the gateway and sends the same prepared events to the chat and to a bare reader.
 */
import { once } from "node:events";
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { chat } from "../src/desktop/chat/chat.ts";
import { messageLine } from "../src/desktop/chat/conversation-log.ts";
import { Conversations } from "../src/desktop/chat/conversations.ts";
import { NOOP_ANALYTICS } from "../src/host/analytics/events.ts";
import { exchange } from "../src/host/http/http-exchange.ts";
import type { ChatMessage } from "../src/shared/chat/chat.ts";
import { createFakeShell } from "../src/shell/fake-shell.ts";
import type { Figure } from "./figure.ts";

const EVENTS = 20_000;
const APPENDS = 200;

export const figures: Figure[] = [
  {
    // Text events a second from the gateway's stream to the event that the page is sent, against reading lines and parsing them.
    name: "chat.delta",
    goal: ">=0.33",
    // The bare reader's time is divided by the chat's, which equals the chat's rate over the bare
    // rate: 100 ms against 250 ms gives 0.4, and higher is better.
    measure: () => inStore(compareDeltas),
  },
  {
    // Adding a message to a long conversation, against a short one.
    name: "chat.append",
    goal: "<=1.1",
    // Both conversations are built while the arguments are evaluated, before ratio starts its
    // clock.
    measure: () => inStore(() => ratio(41, appendingTo(5000), appendingTo(10))),
  },
];

/** The best times of both, measured alternately: other work on the machine can only make them longer. */
async function ratio(rounds: number, one: () => unknown, other: () => unknown): Promise<number> {
  const best = [one, other].map((run) => ({ run, time: Number.POSITIVE_INFINITY }));
  for (let round = 0; round < rounds; round++) {
    for (const side of best) {
      const start = performance.now();
      await side.run();
      side.time = Math.min(side.time, performance.now() - start);
    }
  }
  return (best[0]?.time ?? 0) / (best[1]?.time ?? 0);
}

async function inStore(measure: (folder: string) => Promise<number>): Promise<number> {
  const folder = mkdtempSync(join(tmpdir(), "vorq-bench-"));
  // Set before measure builds a chat or a Conversations, as neither is handed the folder.
  process.env.VORQ_STORE_ROOT = folder;
  try {
    return await measure(folder);
  } finally {
    delete process.env.VORQ_STORE_ROOT;
    rmSync(folder, { recursive: true });
  }
}

async function compareDeltas(folder: string): Promise<number> {
  const event = {
    type: "response.output_text.delta",
    sequence_number: 7,
    item_id: "msg_1",
    delta: "some words ",
  };
  const line = `event: ${event.type}\ndata: ${JSON.stringify(event)}\n\n`;
  // One body serves all requests: 20,000 text events and then the event that completes the
  // response.
  const body = Buffer.from(`${line.repeat(EVENTS)}data: {"type":"response.completed"}\n\n`);
  const server = createServer((_, response) => response.end(body)).listen(0, "127.0.0.1");
  await once(server, "listening");
  const baseUrl = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  // Points the chat at the local server, whose port is known only after it listens; hence the
  // settings come before chat() is called.
  writeFileSync(join(folder, "settings.json"), JSON.stringify({ baseUrl, apiKey: "practice", model: "m" }));

  // Holds the resolver of the answer under way. Answers run one at a time, so a single variable is
  // enough.
  let ended = () => {};
  const room = chat({
    shell: createFakeShell(),
    analytics: NOOP_ANALYTICS,
    tell(told) {
      if (told.kind === "chat" && told.event.kind === "done") ended();
    },
  });
  const ask = (method: "app/chat/create" | "app/chat/rename" | "app/chat/send", params: object) =>
    room.requests?.[method]?.({ ...params }, {}, params);
  const answer = async () => {
    // A new conversation each round, so no round sends the text of earlier ones along.
    const { conversation } = (await ask("app/chat/create", {})) as { conversation: { id: string } };
    await ask("app/chat/rename", { id: conversation.id, title: "Named" });
    // Made before the message is sent, or a done event that arrives during the sending would
    // resolve nothing and the wait would never end.
    const done = new Promise<void>((resolve) => {
      ended = resolve;
    });
    await ask("app/chat/send", { id: conversation.id, text: "Go on" });
    await done;
  };
  try {
    return await ratio(15, () => readBare(baseUrl), answer);
  } finally {
    server.close();
  }
}

async function readBare(url: string): Promise<void> {
  const { body } = await exchange(url);
  let rest = "";
  for await (const chunk of body.setEncoding("utf8")) {
    const lines = (rest + chunk).split("\n");
    // A chunk can end in the middle of a line. The unfinished part is kept and put before the next
    // chunk, so JSON.parse sees whole lines only.
    rest = lines.pop() ?? "";
    for (const line of lines) if (line.startsWith("data: ")) JSON.parse(line.slice(6));
  }
}

function appendingTo(messages: number): () => void {
  const conversations = new Conversations();
  const id = `of-${messages}`;
  const message = (index: number): ChatMessage => ({
    id: `m${index}`,
    role: "user",
    content: "What was asked. ".repeat(40),
    createdAt: index + 1,
    attachments: [],
  });
  const earlier = Array.from({ length: messages }, (_, index) => messageLine(message(index)));
  // Everything goes in with one append: the line that creates the conversation, then its earlier
  // messages.
  conversations.append(id, { type: "created", id, createdAt: 1 }, ...earlier);
  // The result is dropped; the work of a first listing falls before the timing.
  conversations.list();
  // Numbers go on after the prepared messages, m0 to m9 for ten, so the first one added is m10 and
  // no id repeats.
  let next = messages;
  return () => {
    for (let count = 0; count < APPENDS; count++) conversations.append(id, messageLine(message(next++)));
  };
}
