/*
 * Takes a run request from its wire form to the model and back, so that a key lost in either
 * direction fails a comparison.
 */
import { expect, it } from "vitest";
import { CreateAgentRunRequest } from "./agent-requests.ts";

it("keeps what an input item says beyond its type", () => {
  const input = [{ type: "message", role: "user", content: { max_width: null } }, { cached_id: 7 }];
  const read = CreateAgentRunRequest.read({ input });
  if (!read.ok) throw read.error;
  expect(read.value.input).toEqual([
    { type: "message", additionalProperties: { role: "user", content: { max_width: null } } },
    { additionalProperties: { cached_id: 7 } },
  ]);
  // `input` named no `stream`, so the default false shows up in what is written.
  expect(CreateAgentRunRequest.write(read.value)).toEqual({ ok: true, value: { input, stream: false } });
});
