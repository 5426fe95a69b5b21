import type { TokenUsage } from "../../../../shared/models/token-usage.ts";
import type { PermissionMode } from "../../../../shared/settings/settings.ts";
import type { AgentMode } from "../../../../shared/timeline/timeline-item.ts";
import type { HarnessChild } from "../../../harness/child/harness-child.ts";
import type { HarnessSpawn } from "../../../harness/child/preparation/prepared-spawn.ts";
import type { ProjectMemorySnapshot } from "../../../memory/memory-store.ts";
import type { ToolCall } from "../../../permissions/command-approval.ts";
import type { SubagentChildPolicy } from "../../../runners/session-runner.ts";
import { ActiveTools } from "../turns/active-tools.ts";
import type { Stream, StreamPart } from "../turns/streamed-parts.ts";
import type { TurnRun } from "../turns/turn-run.ts";
import { CardTable } from "./card-table.ts";

/** A session with a harness child. */
export interface LiveSession {
  /** Changes when the person goes back to an earlier message, since that begins a new conversation. */
  id: string;
  readonly cwd: string;
  model: string;
  /** Settles once the child has been told to use `model`; false when it could not. */
  modelSwitch: Promise<boolean>;
  readonly child: HarnessChild;
  readonly openedAt: number;
  readonly mode: AgentMode;
  readonly permissionMode: PermissionMode;
  /** Distinguishes the parts of this child's messages from those of earlier children. */
  generation: number;
  run: TurnRun | undefined;
  /** The turn that the person has stopped, while its agent may not have heard of it. */
  stopped?: TurnRun;
  readonly cards: CardTable;
  /** The permissions that the person gave for the whole session, by grant key. */
  grants: Set<string>;
  readonly tools: ActiveTools;
  /** The open part of each stream. */
  readonly parts: Map<Stream, StreamPart>;
  readonly usage: SessionUsage;
  /** Assistant messages that the child has started. */
  assistantSeq: number;
  /** The tool calls of the last assistant message that ended. */
  lastToolCalls: ToolCall[];
  /** The tools that its subagents may get, as of its last turn. */
  toolNames: readonly string[] | undefined;
  /** Set while the child has only been used to read the history; "only" means that it can't run a turn. */
  reading: "first" | "only" | undefined;
  /** Reads of the history in progress. */
  readers: number;
  /** The preferences that the child was started with, or later ones with the same text. */
  projectMemory: ProjectMemorySnapshot | null;
  readonly prepared: HarnessSpawn;
  /** Present for a subagent's own conversation. */
  readonly subagentChild: SubagentChildPolicy | undefined;
}

interface SessionUsage {
  last: TokenUsage | undefined;
  /** The assistant message whose usage was published last. */
  publishedSeq: number | undefined;
  /** `last.totalTokens` counts the whole session. */
  totalKnown: boolean;
  /** Opened for reading, without counting the usage so far. */
  seedSkipped: boolean;
}

type NewLiveSession = Pick<
  LiveSession,
  | "id"
  | "cwd"
  | "model"
  | "child"
  | "mode"
  | "permissionMode"
  | "generation"
  | "grants"
  | "projectMemory"
  | "prepared"
  | "subagentChild"
  | "reading"
> &
  Pick<SessionUsage, "totalKnown" | "seedSkipped">;

export function newLiveSession({ totalKnown, seedSkipped, ...session }: NewLiveSession): LiveSession {
  return {
    ...session,
    openedAt: Date.now(),
    modelSwitch: Promise.resolve(true),
    run: undefined,
    cards: new CardTable(),
    tools: new ActiveTools(),
    parts: new Map(),
    usage: { last: undefined, publishedSeq: undefined, totalKnown, seedSkipped },
    assistantSeq: 0,
    lastToolCalls: [],
    toolNames: undefined,
    readers: 0,
  };
}

/** The context window of the session's model, as the child was told. */
export function contextWindow({ prepared, model }: LiveSession): number | undefined {
  if (prepared.modelId === model) return prepared.contextWindow;
  return prepared.modelSelections.find(({ selector }) => selector === model)?.contextWindow;
}
