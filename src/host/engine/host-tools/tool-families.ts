import type { JsonRecord } from "../../../shared/text/json-values.ts";
import { str } from "../../../shared/text/json-values.ts";
import type { SubagentToolExecutor } from "../../tools/delegation/subagents.ts";
import {
  type HostToolBrokerOptions,
  HostToolCalls,
  type HostToolExecutor,
} from "../../tools/host-tool-calls.ts";
import type { HostToolDefinition } from "../../tools/host-tool-definition.ts";
import type { LiveSession } from "../state/sessions/live-session.ts";
import type { HostToolSet } from "../state/turns/host-tool-set.ts";
import { isLive, type TurnRun } from "../state/turns/turn-run.ts";

/** Tools that share one executor, as a turn offers them. */
export interface ToolFamily {
  readonly tools: readonly HostToolDefinition[];
  /** Also true for tools that this turn does not offer, so that a call gets a reason for the refusal. */
  takes(toolName: string): boolean;
  readonly executor: HostToolExecutor | SubagentToolExecutor;
  readonly options?: HostToolBrokerOptions;
  /** The child asks no permission for these tools: they ask the person themselves where that is needed. */
  readonly asksItself?: true;
  /** Set for tools that may change files of the project. */
  readonly mayWrite?: true;
}

/** Hands each call to the first family that takes it. */
export function openHostTools(
  families: readonly ToolFamily[],
  send: (answer: JsonRecord) => unknown,
): HostToolSet {
  const open = families.map((family) => ({
    family,
    calls: new HostToolCalls(send, family.executor, family.options),
  }));
  const offers = ({ tools }: ToolFamily, name: string) => tools.some((tool) => tool.name === name);
  return {
    route(frame) {
      if (frame.type === "host_tool_cancel") {
        for (const { calls } of open) calls.handle(frame);
        return true;
      }
      const name = str(frame.toolName);
      return open.find(({ family }) => family.takes(name))?.calls.handle(frame) ?? false;
    },
    approvesItself: (name) => families.some((family) => family.asksItself && offers(family, name)),
    writesNothing: (name) => families.some((family) => offers(family, name) && !family.mayWrite),
    dispose() {
      for (const { calls } of open) calls.dispose();
    },
  };
}

/** Refuses a call of a turn that is over, or that the child has given up. */
export function requireActiveTurn(
  tool: string,
  session: LiveSession,
  run: TurnRun,
  signal: AbortSignal,
): void {
  if (!isLive(session, run) || signal.aborted) {
    throw new Error(`The ${tool} tool belongs to an inactive turn.`);
  }
}
