/*
 * Marks the border between the session engine and the rest of the host. One interface names the
 * stores and functions that the engine calls, one the features that a host may leave out, and one
 * the two calls with which a subagent's engine reaches the engine of the parent session.
 * `hostServices` fills the first with the host's own implementations; the options come from
 * whoever builds the engine. Besides returning that object, it hands the registry module a
 * function to make room with.
 */
import type { PermissionMode } from "../../shared/settings/settings.ts";
import type { HostEnvironment } from "../environment/environment.ts";
import {
  type CapturedCheckpoint,
  captureCheckpoint,
  dropCheckpoints,
  moveCheckpoints,
} from "../git/checkpoint-capture.ts";
import { OmpChild } from "../harness/child/child-channel.ts";
import { resolveHarnessModel, resolveHarnessModelSelection } from "../harness/child/model-selection.ts";
import { prepareHarnessSpawn } from "../harness/child/prepare-spawn.ts";
import type {
  HarnessModelSelection,
  HarnessSpawn,
  PreparedHarnessSpawn,
} from "../harness/child/prepared-spawn.ts";
import {
  discardHarnessSpawn,
  snapshotHarnessSpawn,
  writeSystemPromptFile,
} from "../harness/child/runtime-directory.ts";
import type { ProjectMemoryAccount } from "../memory/memory-scope.ts";
import { type ProjectMemorySnapshot, ProjectMemoryStore } from "../memory/memory-store.ts";
import { readHarnessProviderRegistry } from "../models/custom-providers.ts";
import type { PermissionGovernor } from "../permissions/governor.ts";
import { createSessionContextExtractor } from "../sessions/context/model-extractor.ts";
import { recordRecentDir } from "../sessions/recent-folders.ts";
import * as hostRegistry from "../sessions/registry-store.ts";
import { removeTranscript, sweepOrphanTranscripts } from "../sessions/transcripts/transcript-cleanup.ts";
import { loadAgentInstructions } from "../subagents/instruction-files.ts";
import { openExecutionTraceWriter } from "../traces/trace-writer.ts";
import type { RestrictConnectors, StartChild } from "./children/spawn-child.ts";
import type { ContextExtractorFor } from "./history/session-context.ts";
import type { AttachmentFiles } from "./state/attachment-files.ts";
import type { DeliveryLedger } from "./state/delivery-ledger.ts";
import type { RegistryAccess } from "./state/registry-access.ts";
import type { AgentMentions, SubagentAccess } from "./state/subagent-access.ts";
import type { FindHooks } from "./turn/dispatch-prompt.ts";
import type { TraceNeeds } from "./turn/execution-trace.ts";
import { withoutTurnRecords } from "./turn-records.ts";

/** What the engine uses of the rest of the host; each has its default, so that a test replaces only what it plays. */
export interface EngineServices {
  registry: RegistryAccess;
  memoryStore: ProjectMemoryStore;
  startChild: StartChild;
  prepareSpawn(
    preferred: string | undefined,
    options: { cwd: string; permissionMode: PermissionMode; readOnly: boolean },
  ): Promise<PreparedHarnessSpawn>;
  snapshotSpawn(prepared: HarnessSpawn): HarnessSpawn;
  writeSystemPrompt(prepared: HarnessSpawn, text: string): HarnessSpawn;
  discardSpawn(prepared: HarnessSpawn): void;
  loadInstructions(cwd: string): Promise<string>;
  resolveModel(selector: string): Promise<string>;
  resolveModelSelection(selector: string): Promise<HarnessModelSelection>;
  /**
   * Null is a possible result, so whoever asks for a checkpoint must be able to go on without one.
   */
  captureCheckpoint(cwd: string, sessionId: string, label: string): Promise<CapturedCheckpoint | null>;
  dropCheckpoints(cwd: string, sessionId: string): Promise<void>;
  moveCheckpoints(cwd: string, from: string, to: string): Promise<void>;
  /**
   * Typed `unknown` so that an implementation may return whatever it likes, while no caller can
   * come to depend on it.
   */
  recordRecentDir(folder: string): unknown;
  removeTranscript(sessionId: string): string | null;
  sweepOrphanTranscripts(where: string): unknown;
  openTraceWriter: TraceNeeds["openWriter"];
  contextExtractorFor: ContextExtractorFor;
}

/** What only some hosts offer. Whatever is absent isn't there for the agent. */
export interface EngineOptions {
  /** Without a reader no session is tied to an account. */
  projectMemoryAccount?: () => ProjectMemoryAccount | undefined;
  /** Without one no rules are stored and every ask is a card. */
  governor?: PermissionGovernor;
  /**
   * Only the value `true` switches this on: the engine compares with `=== true`, so absent and
   * `false` are the same.
   */
  mcpApps?: boolean;
  browser?: HostEnvironment["browserTools"];
  schedules?: HostEnvironment["scheduleTools"];
  whiteboard?: HostEnvironment["whiteboardTools"];
  restrictConnectors?: RestrictConnectors;
  /**
   * A function and not a list, so that the names can be asked for anew when they are needed.
   * Without it the engine works with an empty list.
   */
  connectorNames?: () => readonly string[];
  findHooks?: FindHooks;
  attachments?: AttachmentFiles;
  /**
   * Replaced by `noDeliveries` when absent, so the parts of the engine that take a ledger needn't
   * check for one.
   */
  deliveries?: DeliveryLedger;
  /**
   * The engine goes through `existing()`, which may give nothing even when this is set; both cases
   * have to be handled.
   */
  subagents?: SubagentAccess;
  mentions?: AgentMentions;
  /** Set in an engine that runs a subagent's conversation for another engine. */
  parent?: ParentEngine;
}

/** What the engine of a subagent's conversation needs of the one that runs the parent session. */
export interface ParentEngine {
  /**
   * Handed on as a bare function, without its object, so an implementation must not rely on
   * `this`. The same holds for `filesWritten`.
   */
  memory(parentSessionId: string): ProjectMemorySnapshot | null;
  /** Counts the files as written by the parent's turn. */
  filesWritten(parentSessionId: string, parentTurnId: string, paths: readonly string[]): void;
}

export function hostServices(): EngineServices {
  // This hook is set in the registry module itself, not in the returned object. An engine built
  // with other services doesn't get it unless this function has run too.
  hostRegistry.makeRoomInRegistryWith(withoutTurnRecords);
  return {
    registry: {
      ...hostRegistry,
      // When the stored sessions can't be had (null), the answer is false: not knowing isn't proof
      // that a session was removed. With a stored `{ a: … }`, "a" is not gone and "b" is.
      // `Object.hasOwn` keeps an id such as "toString" from being found on the prototype.
      isGone: (sessionId) => {
        const stored = hostRegistry.storedSessions();
        return stored !== null && !Object.hasOwn(stored, sessionId);
      },
    },
    memoryStore: new ProjectMemoryStore(),
    startChild: OmpChild.start,
    prepareSpawn: prepareHarnessSpawn,
    snapshotSpawn: snapshotHarnessSpawn,
    writeSystemPrompt: writeSystemPromptFile,
    discardSpawn: discardHarnessSpawn,
    loadInstructions: loadAgentInstructions,
    resolveModel: resolveHarnessModel,
    resolveModelSelection: resolveHarnessModelSelection,
    captureCheckpoint,
    dropCheckpoints,
    moveCheckpoints,
    recordRecentDir,
    removeTranscript,
    sweepOrphanTranscripts,
    openTraceWriter: openExecutionTraceWriter,
    // The provider registry is passed as a function, so it isn't read here. Without a `choice` the
    // key `thoughtLevels` is left out altogether instead of being set to undefined.
    contextExtractorFor: (model, choice) =>
      createSessionContextExtractor(model, {
        readProviders: readHarnessProviderRegistry,
        ...(choice && { thoughtLevels: choice.thoughtLevels }),
      }),
  };
}
