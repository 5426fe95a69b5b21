// A host for the tests: at a moment of a result's way to its parent it is killed, or loses its agents, or neither.
import { readFileSync } from "node:fs";
import { setTimeout as delay } from "node:timers/promises";
import { str } from "../../../shared/text/json-values.ts";
import { Bridge } from "../../bridge/bridge.ts";
import { HarnessProcess } from "../../harness/child/child-channel.ts";
import { getEntry } from "../../sessions/registry-store.ts";
import { SESSION_FILE_KEY } from "../../sessions/transcripts/transcript-file.ts";
import { deliveryMarker } from "../../subagents/runs/result-delivery.ts";
import { ResultDeliveries } from "./result-deliveries.ts";

const [, , cwd = "", prompt = "", killedWhen = ""] = process.argv;
let isSent = false;

/**
 * The moment still to come. It is cleared once the agents have been killed, and the loop below
 * waits for that, so a blank value means nothing is left to happen.
 */
let killed = killedWhen;

/**
 * A plain name such as "it is claimed" ends this process with SIGKILL, so no cleanup runs. With
 * "without its agents, it is claimed", the host lives on and only its agents die, once, since the
 * name is cleared first.
 */
function moment(name: string): void {
  if (name === killed) process.kill(process.pid, "SIGKILL");
  if (`without its agents, ${name}` !== killed) return;
  killed = "";
  for (const agent of agents) agent.kill();
}

const agents: HarnessProcess[] = [];
const { start } = HarnessProcess;
HarnessProcess.start = async (...of) => {
  const agent = await start(...of);
  agents.push(agent);
  return agent;
};

/**
 * The originals use private fields, so the wrappers pass on their own `this`. Patching the
 * prototype reaches the instance that the engine makes for itself.
 */
const { deliver, admitted, dispatched } = ResultDeliveries.prototype;
ResultDeliveries.prototype.deliver = function (delivery) {
  moment("it is claimed");
  return deliver.call(this, delivery);
};
// The original runs first, so the dispatch is already recorded when the moment comes.
ResultDeliveries.prototype.admitted = function (...result) {
  admitted.apply(this, result);
  moment("a turn has taken it on");
};
ResultDeliveries.prototype.dispatched = function (...result) {
  dispatched.apply(this, result);
  isSent = true;
  moment("it goes to the agent");
};

let ended = 0;
const bridge = new Bridge((push) => {
  if (push.kind !== "agent-event") return;
  const { event } = push;
  if (event.type === "done") ended += 1;
  if (event.type === "subagent-run") moment(`the subagent is ${event.run.status}`);
  // Before the result is sent, text and ends of turns belong to the parent's earlier work.
  if (isSent && event.type === "assistant-delta") moment("the agent answers it");
  if (isSent && event.type === "done") moment("the agent has answered it");
});

/**
 * A host started again after a kill goes on with the first listed session instead of opening
 * another.
 */
const known = bridge.agent.list()[0]?.id;
const { sessionId } = (await bridge.handle("agent/start", {
  draftId: "draft",
  cwd,
  prompt,
  ...(known && { sessionId: known }),
})) as { sessionId: string };
const run = () => bridge.agent.listSubagentRuns(sessionId)[0];
/**
 * A missing run counts as pending, so the prompt has to start a subagent or the wait never ends.
 */
const isOver = () => ended > 0 && !["pending", "delivering"].includes(run()?.delivery.state ?? "pending");
// The conversation may hold the result long before the moment comes, when the agent is slow to answer it.
while (killed !== "" || !isOver()) await delay(10);
const conversation = readFileSync(str(getEntry(sessionId)?.raw?.[SESSION_FILE_KEY]), "utf8");
const marker = deliveryMarker(run()?.delivery.id ?? "");
// A text with the marker twice splits into three pieces, which gives 2.
process.send?.({ state: run()?.delivery.state, times: conversation.split(marker).length - 1 });
await bridge.dispose();
process.exit();
