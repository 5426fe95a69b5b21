/*
 * Measures what the shim in front of the gateway costs in time, and what rewriting bodies and
 * reading lines cost beside plain JSON parsing. For the network figures this module runs twice:
 * the main thread holds the shim and a bare piping server, while a worker started from the same
 * module plays both the gateway and the child. The main thread posts an address, the worker
 * requests it and posts back when the first and last bytes came. Replies don't say which address
 * they belong to, so only one question may be open at a time.
 */
import { once } from "node:events";
import { Agent, createServer, request } from "node:http";
import { isMainThread, parentPort, Worker } from "node:worker_threads";
import { apiKeyCredential } from "../src/host/gateway/credential.ts";
import { listenOnLoopback } from "../src/host/harness/gateway-shim/loopback-port.ts";
import { rewriteBody } from "../src/host/harness/gateway-shim/request-body.ts";
import { ensureShim, stopShim } from "../src/host/harness/gateway-shim/shim-server.ts";
import { setCredentialProvider } from "../src/host/settings/credential-provider.ts";
import { LineReader } from "../src/host/streams/line-reader.ts";
import { type Figure, medianTime } from "./figure.ts";

const EVENTS = 40_000;
const PIECE_BYTES = 65_536;
const REQUEST = JSON.stringify({ model: "m", input: [{ role: "user", content: "x".repeat(60_000) }] });

export const figures: Figure[] = [
  {
    name: "harness.shim-rate",
    goal: ">=0.35",
    measure: () =>
      betweenTwoEnds(async ({ pipe, shim, ask }) => {
        const piped = await median(15, async () => (await ask(`${pipe}/responses`)).last);
        // The pipe's time over the shim's, so higher is better: 10 ms against 20 ms gives 0.5, and
        // at 0.35 the shim takes nearly three times as long.
        return piped / (await median(15, async () => (await ask(`${shim}/responses`)).last));
      }),
  },
  {
    name: "harness.shim-first-ms",
    goal: "<=1",
    measure: () =>
      betweenTwoEnds(async ({ gateway, shim, ask }) => {
        const direct = await median(301, async () => (await ask(`${gateway}/one`)).first);
        return (await median(301, async () => (await ask(`${shim}/one`)).first)) - direct;
      }),
  },
  {
    // What a request with 15 screenshots costs the host, compared with only reading it as JSON.
    name: "harness.pictures",
    goal: "<=0.6",
    async measure() {
      const screenshot = {
        type: "input_image",
        image_url: `data:image/png;base64,${"iVBORw0K".repeat(60_000)}`,
      };
      // All 15 messages share one object, but JSON writes it out each time, which gives 7.2
      // million characters of picture data.
      const input = Array.from({ length: 15 }, () => ({ role: "user", content: [screenshot] }));
      const bytes = Buffer.from(JSON.stringify({ model: "m", include: [], input }));
      const ratios: number[] = [];
      // By turns, so that a busy machine slows both.
      for (let round = 0; round < 9; round++) {
        const ours = await medianTime(5, () => rewriteBody(bytes));
        ratios.push(ours / (await medianTime(5, () => JSON.parse(bytes.toString()))));
      }
      return ratios.sort((one, other) => one - other)[4] ?? Number.NaN;
    },
  },
  {
    name: "harness.frames",
    goal: "<=1.5",
    async measure() {
      const frames = Array.from({ length: EVENTS }, (_, index) => `${JSON.stringify(eventOf(index))}\n`);
      const bytes = Buffer.from(frames.join(""));
      const plain = () => {
        for (const line of bytes.toString().split("\n")) if (line) JSON.parse(line);
      };
      const ours = () => {
        const reader = new LineReader(PIECE_BYTES);
        for (const piece of inPieces(bytes)) reader.read(piece, (line) => JSON.parse(line.trim()) !== null);
      };
      return (await medianTime(21, ours)) / (await medianTime(21, plain));
    },
  },
];

interface Ends {
  gateway: string;
  shim: string;
  /** A server that only pipes both ways. */
  pipe: string;
  /** When the child got the first and the last byte of an answer, in milliseconds. */
  ask(url: string): Promise<{ first: number; last: number }>;
}

/** The gateway and the child run in a thread of their own: this one does only the work that is measured. */
async function betweenTwoEnds(measure: (ends: Ends) => Promise<number>): Promise<number> {
  const ends = new Worker(new URL(import.meta.url));
  // The worker's first message is its port; each later one is the reply to an ask.
  const [port] = await once(ends, "message");
  const gateway = `http://127.0.0.1:${port}`;
  const credential = apiKeyCredential("practice");
  setCredentialProvider({
    credential: () => credential,
    missing: () => ({ message: "", guidance: "" }),
    endpoint: () => ({ baseUrl: gateway, credential }),
  });
  const agent = new Agent({ keepAlive: true });
  const piping = createServer((received, response) => {
    const { url, headers } = received;
    const onward = request(gateway + url, { method: "POST", headers, agent }, (answer) => {
      response.writeHead(200, answer.headers);
      answer.pipe(response);
    });
    received.pipe(onward);
  });
  const pipe = `http://127.0.0.1:${await listenOnLoopback(piping)}`;
  const ask: Ends["ask"] = async (url) => {
    ends.postMessage(url);
    const [times] = await once(ends, "message");
    return times;
  };
  try {
    return await measure({ gateway, shim: await ensureShim(), pipe, ask });
  } finally {
    stopShim();
    agent.destroy();
    piping.close();
    await ends.terminate();
  }
}

/**
 * Unlike medianTime it doesn't take the time itself but sorts what the runs return. The first run
 * is thrown away, and 15 counted ones give index 7.
 */
async function median(runs: number, run: () => Promise<number>): Promise<number> {
  await run();
  const values: number[] = [];
  for (let round = 0; round < runs; round++) values.push(await run());
  return values.sort((one, other) => one - other)[Math.floor(runs / 2)] ?? Number.NaN;
}

// In the worker the module goes on from here as the two ends. The constants above must be set by
// then, while the functions below are hoisted.
if (!isMainThread) await serveBothEnds();

async function serveBothEnds(): Promise<void> {
  const events = Array.from({ length: EVENTS }, (_, index) => {
    const event = eventOf(index);
    return `event: ${event.type}\ndata: ${JSON.stringify(event)}\n\n`;
  });
  const pieces = inPieces(Buffer.from(events.join("")));
  const gateway = createServer(async (received, response) => {
    // Reads the whole request before answering, so the time to the first byte includes the passage
    // of the full body.
    for await (const _ of received);
    response.writeHead(200, { "content-type": "text/event-stream" });
    if (received.url === "/one") return response.end(events[0]);
    // Waits while the response's buffer is full, so that a slow reader holds the gateway back
    // instead of letting the answer pile up in memory.
    for (const piece of pieces) if (!response.write(piece)) await once(response, "drain");
    return response.end();
  });
  const agent = new Agent({ keepAlive: true });
  parentPort?.on("message", (url: string) => {
    const start = performance.now();
    // The length is counted in characters, which equals the bytes sent only as long as REQUEST is
    // plain ASCII.
    const headers = { "content-type": "application/json", "content-length": REQUEST.length };
    request(url, { method: "POST", agent, headers }, (answer) => {
      let first: number | undefined;
      answer.on("data", () => {
        first ??= performance.now() - start;
      });
      answer.on("end", () => parentPort?.postMessage({ first, last: performance.now() - start }));
    }).end(REQUEST);
  });
  parentPort?.postMessage(await listenOnLoopback(gateway));
}

function eventOf(index: number) {
  return {
    type: "response.output_text.delta",
    sequence_number: index,
    item_id: "msg_0123456789abcdef",
    output_index: 0,
    content_index: 0,
    delta: " palavra",
  };
}

function inPieces(bytes: Buffer): Buffer[] {
  const pieces = [];
  for (let start = 0; start < bytes.length; start += PIECE_BYTES) {
    // A view on the same memory, not a copy. Cuts fall anywhere, even inside a line, and the last
    // piece may be shorter: 150,000 bytes give 65,536, 65,536 and 18,928.
    pieces.push(bytes.subarray(start, start + PIECE_BYTES));
  }
  return pieces;
}
