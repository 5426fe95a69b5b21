/*
 * Offers the connectors' tools to the model: a call is authorized, then executed, and its result
 * goes to the model in the form that forModel gives it.
 */
import { authorizeConnectorTool } from "../cards/connector-approvals.ts";
import type { ChildConnectors } from "../state/child-registry.ts";
import type { Engine } from "../state/engine.ts";
import type { LiveSession } from "../state/sessions/live-session.ts";
import { isLive, type TurnRun } from "../state/turns/turn-run.ts";
import type { ToolFamily } from "./tool-families.ts";

export function connectorTools(
  engine: Engine,
  connectors: ChildConnectors,
  session: LiveSession,
  run: TurnRun,
): ToolFamily {
  return {
    tools: connectors.tools,
    takes: (name) => name.startsWith("mcp_"),
    mayWrite: true,
    async executor(name, args, signal, { toolCallId }) {
      // Must come before execute: a refusal throws here, and the connector is not reached.
      await authorizeConnectorTool(engine, session, run, name, args, signal);
      const result = await connectors.execute(name, args, signal);
      // A call that was aborted or outlived its turn leaves no app behind.
      if (toolCallId && !signal.aborted && isLive(session, run)) {
        const app = connectors.apps?.createAppInstance(session.id, name, args, result);
        if (app) engine.apps.remember(session.id, toolCallId, app);
      }
      return connectors.forModel(result);
    },
  };
}
