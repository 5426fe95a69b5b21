import type { SubagentManager } from "../../subagents/runs/subagent-manager.ts";
import type { WorkflowManager } from "../../workflows/workflow-manager.ts";
import type { LiveSession } from "./sessions/live-session.ts";
import type { TurnRun } from "./turns/turn-run.ts";

/** Absent where no subagents run. */
export interface SubagentAccess {
  /** The manager, if anything has needed it so far. */
  existing(): SubagentManager | undefined;
  /** The manager, created at the first call. */
  obtain(): SubagentManager;
  /** Absent where no workflows run. */
  workflows?(): WorkflowManager;
}

/** The subagents that a person names in a message. */
export interface AgentMentions {
  mayBeIn(prompt: string): boolean;
  /** Runs them one after the other; answers the text to add to the prompt, or "" when the message names none. */
  run(session: LiveSession, run: TurnRun, prompt: string): Promise<string>;
}
