import { setTimeout as delay } from "node:timers/promises";
import { asArray, asRecord, type JsonRecord } from "../../../shared/text/json-values.ts";

const REGISTRATION_TIMEOUT_MS = 5_000;
const REGISTRATION_STABILITY_MS = 250;
const REGISTRATION_POLL_MS = 25;

export class HostToolRegistrationTimeoutError extends Error {
  override name = "HostToolRegistrationTimeoutError";

  constructor() {
    super("The agent runtime could not activate the host tools before registration timed out.");
  }
}

interface RegistrationClock {
  /** Milliseconds. Time limits use this clock alone, and it stands still while output is paused. */
  now(): number;
  wait(milliseconds: number, signal: AbortSignal): Promise<unknown>;
}

/**
 * Offers tools to the child and waits until all have stayed active for a moment: while the harness starts it may
 * rebuild its list, and then drops tools that came too early.
 */
export async function registerRuntimeHostTools(
  request: (type: string, payload: JsonRecord) => Promise<JsonRecord>,
  tools: readonly JsonRecord[],
  { now = () => performance.now(), wait = pause }: Partial<RegistrationClock> = {},
): Promise<JsonRecord> {
  const definitions = JSON.parse(JSON.stringify(tools)) as JsonRecord[];
  const expected = definitions.filter((tool) => tool.hidden !== true).map((tool) => tool.name);
  const deadline = now() + REGISTRATION_TIMEOUT_MS;
  const stopped = new AbortController();

  const checkTime = () => {
    if (stopped.signal.aborted || now() >= deadline) throw new HostToolRegistrationTimeoutError();
  };
  const send = async (type: string, payload: JsonRecord) => {
    checkTime();
    const answer = await request(type, payload);
    checkTime();
    return answer;
  };

  const settle = async () => {
    let answer = await send("set_host_tools", { tools: definitions });
    if (expected.length === 0) return answer;
    let completeSince: number | undefined;
    for (;;) {
      const state = await send("get_state", {});
      const active = new Set(asArray(state.dumpTools)?.map((tool) => asRecord(tool)?.name));
      if (expected.every((name) => active.has(name))) {
        completeSince ??= now();
        if (now() - completeSince >= REGISTRATION_STABILITY_MS) return answer;
      } else {
        completeSince = undefined;
        if (state.isStreaming === true) {
          throw new Error("The agent runtime cannot restore host tools while a response is streaming.");
        }
        await send("set_host_tools", { tools: [] });
        answer = await send("set_host_tools", { tools: definitions });
      }
      const left = Math.max(0, deadline - now());
      await wait(Math.min(REGISTRATION_POLL_MS, left), stopped.signal);
      checkTime();
    }
  };

  // The limit has its own timer, since a command may never be answered.
  const expire = async () => {
    for (let left = REGISTRATION_TIMEOUT_MS; left > 0; left = deadline - now()) {
      await wait(Math.max(left, REGISTRATION_POLL_MS), stopped.signal);
    }
    throw new HostToolRegistrationTimeoutError();
  };

  try {
    return await Promise.race([settle(), expire()]);
  } finally {
    stopped.abort();
  }
}

const pause: RegistrationClock["wait"] = (milliseconds, signal) =>
  delay(milliseconds, undefined, { signal, ref: false });
