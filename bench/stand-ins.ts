import { spawn } from "node:child_process";
import { once } from "node:events";
import { request } from "node:http";
import { startGateway } from "../stand-ins/gateway/gateway.ts";
import { startHarness } from "../stand-ins/harness/test-harness.ts";
import { type Figure, medianTime } from "./figure.ts";

const STARTS = 15;
const DELTAS = 20_000;

export const figures: Figure[] = [
  {
    // The harness until its ready frame, against Node.js doing nothing.
    name: "stand-ins.start",
    goal: "<=2",
    async measure() {
      const times: number[] = [];
      for (let round = 0; round < STARTS; round++) {
        const harness = await startHarness();
        await harness.next("ready");
        times.push(performance.now() - harness.startedAt);
        await harness.close();
      }
      const ready = times.sort((a, b) => a - b)[Math.floor(STARTS / 2)] ?? Number.NaN;
      const nothing = await medianTime(STARTS, () => once(spawn(process.execPath, ["-e", "0"]), "close"));
      return ready / nothing;
    },
  },
  {
    // Pieces of text a second from the practice gateway to one client.
    name: "stand-ins.deltas",
    goal: ">=5000",
    async measure() {
      const gateway = await startGateway();
      const command = "x".repeat(20 * DELTAS);
      const body = { model: "practice", stream: true, input: `run \`${command}\``, tools: [bash] };
      const start = performance.now();
      const exchange = request(`${gateway.baseUrl}/responses`, {
        method: "POST",
        headers: { authorization: "Bearer practice" },
      });
      exchange.end(JSON.stringify(body));
      const [response] = await once(exchange, "response");
      let text = "";
      for await (const chunk of response.setEncoding("utf8")) text += chunk;
      const seconds = (performance.now() - start) / 1000;
      const deltas = text.split("event: response.function_call_arguments.delta").length - 1;
      await gateway.close();
      if (deltas < DELTAS) throw new Error(`only ${deltas} pieces arrived`);
      return deltas / seconds;
    },
  },
];

const bash = {
  type: "function",
  name: "bash",
  strict: false,
  parameters: { type: "object", properties: { command: { type: "string" } }, required: ["command"] },
};
