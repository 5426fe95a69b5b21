import { ClientRequest } from "node:http";
import { afterEach, expect, onTestFinished, test, vi } from "vitest";
import { type StrictAnswer, startStrictModel } from "../strict-model.fixture.ts";
import { postForEvents } from "./event-stream.ts";

const { setTimeout: limit } = ClientRequest.prototype;
afterEach(() => void vi.restoreAllMocks());

test.each<[string, StrictAnswer]>([
  ["at once", { ends: "never" }],
  ["in the middle of its answer", { text: "I begin", ends: "never" }],
])("a server that falls silent %s is asked again, not waited for without end", async (_, answer) => {
  // An hour passes in a tenth of a second.
  vi.spyOn(ClientRequest.prototype, "setTimeout").mockImplementation(function (this: ClientRequest, ms, act) {
    return limit.call(this, ms / 36_000, act);
  });
  const model = await startStrictModel(() => answer);
  onTestFinished(() => model.close());
  const ask = async () => {
    const body = { messages: [{ role: "system" }, { role: "user", content: "Hello" }] };
    const events = postForEvents(`${model.baseUrl}/chat/completions`, {}, body, new AbortController().signal);
    for await (const _event of events);
  };
  await expect(ask()).rejects.toMatchObject({ passes: {} });
});
