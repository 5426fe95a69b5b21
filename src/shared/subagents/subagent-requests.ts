import type { ModelChoice } from "../models/model-choice.ts";
import type { SubagentDetails } from "../protocol/agent-events.ts";
import type { Method, Nothing } from "../protocol/method.ts";
import type { KnownEntries } from "../timeline/known-entries.ts";
import type {
  SubagentDefinition,
  SubagentDiscovery,
  SubagentIdentity,
  SubagentInfo,
} from "./subagent-definition.ts";
import type { SubagentRun } from "./subagent-run.ts";

/** Without a folder, only the person's own definitions. */
interface Folder {
  cwd?: string;
}
type Known = Folder & { identity: SubagentIdentity };

export interface SubagentMethods {
  /** `tools`: the tools that a definition may list. */
  "subagents/list": Method<
    Folder & { sessionId?: string },
    { discovery: SubagentDiscovery; models: ModelChoice[]; tools: { id: string }[] }
  >;
  /** Without an identity, a new definition is created. */
  "subagents/save": Method<
    Folder & { identity?: SubagentIdentity; definition: SubagentDefinition },
    { agent: SubagentInfo }
  >;
  "subagents/setEnabled": Method<Known & { enabled: boolean }, { agent: SubagentInfo }>;
  "subagents/delete": Method<Known, Nothing>;
  /** Undoes the person's changes to a preset. */
  "subagents/reset": Method<Known, { agent: SubagentInfo }>;
  "subagents/openFile": Method<Known, Nothing>;
  "subagents/runs": Method<{ sessionId: string }, { runs: SubagentRun[] }>;
  /** Entries that the page has need not be sent again. */
  "subagents/details": Method<{ sessionId: string; runId: string; known?: KnownEntries }, SubagentDetails>;
  "subagents/cancel": Method<{ sessionId: string; runId: string }, Nothing>;
}
