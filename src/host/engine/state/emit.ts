import type { AgentEvent } from "../../../shared/protocol/agent-events.ts";
import { errorMessage } from "../../../shared/text/error-message.ts";
import { log } from "../../diagnostics/log.ts";
import type { AgentSink } from "../../runners/session-runner.ts";
import type { Emit } from "./engine.ts";
import type { SessionTable } from "./sessions/session-table.ts";

/** While a delivery is pending, the output of that session's child waits: a slow receiver slows the child. */
export function emitInto(sink: AgentSink, table: SessionTable): Emit {
  return (key, event, turnId) => {
    const delivery = hand(sink, key, event, turnId);
    if (!delivery) return;
    const child = table.current(key)?.child;
    child?.pauseOutput();
    const release = () => child?.resumeOutput();
    delivery.then(release, release);
  };
}

function hand(sink: AgentSink, key: string, event: AgentEvent, turnId?: string) {
  try {
    return turnId === undefined ? sink.sessionEvent(key, event) : sink.event(key, event, turnId);
  } catch (error) {
    // An error must not stop the caller in the middle of a step.
    log("omp", "Could not report an event:", errorMessage(error));
    return undefined;
  }
}
