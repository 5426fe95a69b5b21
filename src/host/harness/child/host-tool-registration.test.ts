/*
 * Checks `registerRuntimeHostTools` with a scripted child and a clock that moves only when the
 * code waits, so exact times can be expected without real delays. `register` records each offered
 * list and returns it with the outcome, the number of polls and the time passed.
 */
import { expect, test } from "vitest";
import type { JsonRecord } from "../../../shared/text/json-values.ts";
import { HostToolRegistrationTimeoutError, registerRuntimeHostTools } from "./host-tool-registration.ts";

/** A child that answers the n-th poll with `state(n)`; time passes only in pauses. */
async function register(tools: JsonRecord[], state: (poll: number) => JsonRecord) {
  let time = 0;
  const sent: string[] = [];
  let polls = 0;
  const request = async (type: string, payload: JsonRecord) => {
    if (type === "get_state") return state(++polls);
    sent.push((payload.tools as JsonRecord[]).map((tool) => tool.name).join());
    // The number of the offer, so `outcome` shows which offer's answer was returned.
    return { command: sent.length };
  };
  const wait = async (milliseconds: number) => {
    // The timer for the whole limit never fires here, so the checks between the steps have to notice it.
    if (milliseconds > 1_000) await new Promise(() => undefined);
    time += milliseconds;
  };
  // An error becomes the outcome, so that `sent` and `time` can still be checked after a failure.
  const outcome = await registerRuntimeHostTools(request, tools, { now: () => time, wait }).catch(
    (error: Error) => error,
  );
  return { outcome, sent, polls, time };
}

const TOOLS = [{ name: "a" }, { name: "b" }, { name: "c", hidden: true }];
const active = (...names: string[]) => ({ dumpTools: names.map((name) => ({ name })) });

test("success once every tool has stayed for a moment", async () => {
  // The first poll, at 0 ms, starts the moment; ten pauses of 25 ms later the eleventh poll sees
  // 250 ms.
  expect(await register(TOOLS, () => active("read", "b", "a"))).toEqual({
    outcome: { command: 1 },
    sent: ["a,b,c"],
    polls: 11,
    time: 250,
  });
});

test("hidden tools are not waited for", async () => {
  expect(await register([{ name: "c", hidden: true }], () => ({}))).toMatchObject({ sent: ["c"], polls: 0 });
});

test("a tool that drops out is offered again, and the moment starts anew", async () => {
  // Poll 3, at 50 ms, misses "b": the list is cleared and offered again. Poll 4 starts anew at 75
  // ms, and 75 + 250 = 325.
  const run = await register(TOOLS, (poll) => (poll === 3 ? active("a") : active("a", "b")));
  expect(run).toMatchObject({ outcome: { command: 3 }, sent: ["a,b,c", "", "a,b,c"], time: 325 });
});

test("not while the child is answering", async () => {
  const run = await register(TOOLS, () => ({ ...active("a"), isStreaming: true }));
  expect(run).toMatchObject({
    outcome: { message: expect.stringContaining("is streaming") },
    sent: ["a,b,c"],
  });
});

test("a tool that never shows up", async () => {
  const run = await register(TOOLS, () => ({ dumpTools: "none" }));
  expect(run.outcome).toBeInstanceOf(HostToolRegistrationTimeoutError);
  expect(run.time).toBe(5_000);
});

test("a command that is never answered", async () => {
  let time = 0;
  // Unlike in `register`, the long wait ends here: it moves the clock to 5,000 ms, and the limit's
  // own timer rejects.
  const wait = async (milliseconds: number) => {
    time += milliseconds;
  };
  const silence = () => new Promise<JsonRecord>(() => undefined);
  const registration = registerRuntimeHostTools(silence, TOOLS, { now: () => time, wait });
  await expect(registration).rejects.toThrow(HostToolRegistrationTimeoutError);
});
