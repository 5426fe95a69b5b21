import { createSubagentManager, type SubagentManager } from "../../subagents/runs/subagent-manager.ts";
import { createChildEngine } from "../create-engine.ts";
import type { Engine, EngineExtensions } from "../state/engine.ts";
import { namedAgents } from "./named-agents.ts";
import { ResultDeliveries } from "./result-deliveries.ts";

/** Lets the engine's sessions hand work to subagents. */
export function delegation(
  engine: Engine,
): Required<Pick<EngineExtensions, "subagents" | "deliveries" | "mentions">> {
  const deliveries = new ResultDeliveries(engine);
  let manager: SubagentManager | undefined;
  const obtain = () => {
    manager ??= createManager(engine, deliveries);
    return manager;
  };
  return {
    subagents: { existing: () => manager, obtain, workflows: () => obtain().workflows() },
    deliveries,
    mentions: namedAgents(obtain),
  };
}

function createManager(engine: Engine, deliveries: ResultDeliveries): SubagentManager {
  const { authority, registry, table } = engine;
  return createSubagentManager({
    createChild: (sink) => createChildEngine(engine, sink),
    // Sent with the session's present turn, even if an earlier one started the subagent: the page shows only the
    // events of the present turn.
    onEvent: (sessionId, event) => engine.emit(sessionId, event, table.current(sessionId)?.run?.turnId),
    parentExists: (sessionId) => !authority.disposed && registry.getEntry(sessionId) !== undefined,
    parentTitle: (sessionId) => registry.getEntry(sessionId)?.title,
    getParentUsage: (sessionId) => table.current(sessionId)?.usage.last,
    deliver: (delivery) => deliveries.deliver(delivery),
  });
}
