import { setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";
import { PushDelivery, type PushTarget } from "../src/desktop/ipc/push-delivery.ts";
import { Bridge } from "../src/host/bridge/bridge.ts";
import type { ScriptedChild } from "../src/host/engine/scripted-child.fixture.ts";
import { TestEngine } from "../src/host/engine/test-engine.fixture.ts";
import type { HarnessEventFrame } from "../src/host/harness/child/harness-child.ts";
import { LineReader } from "../src/host/streams/line-reader.ts";
import { type Figure, medianTime } from "./figure.ts";

const DELTAS = 50_000;
const PIECE_BYTES = 65_536;
const IDLE_SESSIONS = 40;

const deltas: HarnessEventFrame[] = Array.from({ length: DELTAS }, (_, index) => ({
  type: "message_update",
  assistantMessageEvent: { type: "text_delta", contentIndex: 0, delta: ` word ${index}` },
}));

export const figures: Figure[] = [
  {
    // Words a second from the agent's output to the messages for the page, compared with only reading the lines.
    name: "engine.rate",
    goal: ">=0.25",
    async measure() {
      const bytes = Buffer.from(deltas.map((frame) => `${JSON.stringify(frame)}\n`).join(""));
      const plain = await medianTime(21, () => {
        let rest = "";
        for (const piece of pieces(bytes)) {
          const lines = (rest + piece.toString()).split("\n");
          rest = lines.pop() ?? "";
          for (const line of lines) JSON.parse(line);
        }
      });
      const ours = await withTurn(0, 0, (child, host, id) => {
        // Without these pauses all lines of a piece are processed at once, however slow the page is.
        Object.assign(child, { pauseOutput() {}, resumeOutput() {} });
        return withPage(host, id, () =>
          medianTime(21, async () => {
            const lines = new LineReader(PIECE_BYTES);
            for (const piece of pieces(bytes)) {
              lines.read(piece, (line) => {
                child.write(JSON.parse(line));
                return true;
              });
              // Real output arrives in separate turns of the event loop too.
              await new Promise(setImmediate);
            }
          }),
        );
      });
      return plain / ours;
    },
  },
  { name: "engine.sessions", goal: "<=1.1", measure: () => compared([2_000, 10], [10, 10]) },
  { name: "engine.items", goal: "<=1.1", measure: () => compared([10, 5_000], [10, 10]) },
  {
    name: "engine.idle-mb",
    goal: "<=1",
    async measure() {
      const host = new TestEngine();
      try {
        await talkedTo(host);
        const before = heapInUse();
        for (let session = 0; session < IDLE_SESSIONS; session++) await talkedTo(host);
        return (heapInUse() - before) / IDLE_SESSIONS / 1024 ** 2;
      } finally {
        host.close();
      }
    },
  },
];

function* pieces(bytes: Buffer): Generator<Buffer> {
  for (let start = 0; start < bytes.length; start += PIECE_BYTES) {
    yield bytes.subarray(start, start + PIECE_BYTES);
  }
}

/**
 * How many times as much a delta costs in one session as in another: [stored sessions, items of the conversation].
 */
async function compared(large: [number, number], small: [number, number]): Promise<number> {
  const ratios: number[] = [];
  await withTurn(...large, (crowded) =>
    withTurn(...small, async (empty) => {
      const cost = (child: ScriptedChild) => medianTime(5, () => child.write(...deltas.slice(0, 20_000)));
      // Alternately, so that other work on the machine affects both.
      for (let round = 0; round < 10; round++) {
        ratios.push((await cost(crowded)) / (await cost(empty)));
        ratios.push(1 / ((await cost(empty)) / (await cost(crowded))));
      }
    }),
  );
  return ratios.sort((one, other) => one - other)[ratios.length / 2] ?? Number.NaN;
}

/** A running turn in a session with that many items, beside that many stored sessions. */
async function withTurn<Result>(
  sessions: number,
  items: number,
  work: (child: ScriptedChild, host: TestEngine, id: string) => Promise<Result>,
): Promise<Result> {
  const host = new TestEngine();
  try {
    const { id, child } = await host.idle();
    child.conversation.messages.push(
      ...Array.from({ length: items }, (_, index) => ({
        role: index % 2 ? "assistant" : "user",
        content: "x",
      })),
    );
    const entry = { cwd: host.cwd, title: "Stored", createdAt: 0, updatedAt: 0 };
    const stored = Array.from({ length: sessions }, (_, index) => [`stored-${index}`, entry]);
    host.registry.saveRegistry(Object.fromEntries(stored));
    await host.followUp(id);
    child.write({ type: "message_start", message: { role: "assistant" } });
    host.events.push = () => 0;
    return await work(child, host, id);
  } finally {
    host.close();
  }
}

/** Sends a session's events through the bridge to a page that acknowledges them at once. */
async function withPage<Result>(host: TestEngine, id: string, work: () => Promise<Result>): Promise<Result> {
  process.env.VORQ_STORE_ROOT = host.folder;
  const page: PushTarget<string> = {
    key: "page",
    available: () => true,
    send(envelope) {
      JSON.stringify(envelope);
      delivery.acknowledge("page", envelope.deliveryId);
    },
    tellMissed: () => {},
    watch: () => () => {},
  };
  const delivery = new PushDelivery(() => [page]);
  const bridge = new Bridge((push) => delivery.broadcast(push));
  host.receive = (event) => bridge.event(id, event, "turn");
  try {
    return await work();
  } finally {
    await bridge.dispose();
    delete process.env.VORQ_STORE_ROOT;
  }
}

/** A session that has answered at length and waits for the person. */
async function talkedTo(host: TestEngine): Promise<void> {
  const { child } = await host.start();
  child.write({ type: "message_start", message: { role: "assistant" } }, ...deltas.slice(0, 2_000));
  child.end();
  child.received.length = 0;
  host.events.length = 0;
}

function heapInUse(): number {
  setFlagsFromString("--expose-gc");
  const collect: () => void = runInNewContext("gc");
  collect();
  collect();
  const { heapUsed, external } = process.memoryUsage();
  return heapUsed + external;
}
