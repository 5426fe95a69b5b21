import { join } from "node:path";
import { hostEnvironment } from "../environment/environment.ts";
import {
  captureCheckpoint,
  copyCheckpoints,
  dropCheckpoints,
  moveCheckpoints,
  prepareCheckpoint,
} from "../git/checkpoints/checkpoint-capture.ts";
import { HarnessProcess } from "../harness/child/child-channel.ts";
import {
  resolveHarnessModel,
  resolveHarnessModelSelection,
} from "../harness/child/preparation/model-selection.ts";
import { prepareHarnessSpawn } from "../harness/child/preparation/prepare-spawn.ts";
import {
  discardHarnessSpawn,
  snapshotHarnessSpawn,
  writeSystemPromptFile,
} from "../harness/child/preparation/runtime-directory.ts";
import { ProjectMemoryStore } from "../memory/memory-store.ts";
import { readHarnessProviderRegistry } from "../models/custom-providers.ts";
import type { AgentSink, LocalRunner } from "../runners/session-runner.ts";
import { createSessionContextExtractor } from "../sessions/context/model-extractor.ts";
import { recordRecentDir } from "../sessions/recent-folders.ts";
import * as hostRegistry from "../sessions/registry-store.ts";
import { removeConversation } from "../sessions/transcripts/transcript-cleanup.ts";
import { storeRoot } from "../state/state-directory.ts";
import { loadAgentInstructions } from "../subagents/instruction-files.ts";
import { openExecutionTraceWriter } from "../traces/trace-writer.ts";
import { createEngine } from "./create-engine.ts";
import { carryOverTurns } from "./records/carry-over-turns.ts";
import { TurnLog } from "./records/turn-log.ts";
import type { AgentConnectors, EngineOptions, EngineServices } from "./state/engine.ts";
import { delegation } from "./subagents/delegation.ts";
import { pluginHooks } from "./turn/lifecycle-hooks.ts";

/** Creates the engine with the services of the whole host; the options are this program's additions. */
export function createHostEngine(
  sink: AgentSink,
  { connectors, ...options }: EngineOptions = {},
): LocalRunner {
  return createEngine(sink, hostServices(connectors), {
    ...(connectors && {
      restrictConnectors: connectors.restrict,
      connectorNames: () => connectors.names(),
      connectorTools: () => connectors.toolNames(),
      toolsWithViews: () => connectors.toolsWithViews(),
    }),
    mcpApps: hostEnvironment().mcpApps === true,
    extend: (engine) => ({ findHooks: pluginHooks(engine), ...delegation(engine) }),
    ...options,
  });
}

/** The services of the host that the engine uses. */
function hostServices(connectors: AgentConnectors | undefined): EngineServices {
  const turns = new TurnLog(() => join(storeRoot(), "turns"));
  carryOverTurns(turns);
  return {
    registry: {
      ...hostRegistry,
      isGone: (sessionId) => {
        const stored = hostRegistry.storedSessions();
        return stored !== null && !Object.hasOwn(stored, sessionId);
      },
    },
    turns,
    memoryStore: new ProjectMemoryStore(),
    startChild: HarnessProcess.start,
    prepareSpawn: (preferred, options) =>
      prepareHarnessSpawn(preferred, { ...options, ...(connectors && { connectors: connectors.spawn }) }),
    snapshotSpawn: snapshotHarnessSpawn,
    writeSystemPrompt: writeSystemPromptFile,
    discardSpawn: discardHarnessSpawn,
    loadInstructions: loadAgentInstructions,
    resolveModel: resolveHarnessModel,
    resolveModelSelection: resolveHarnessModelSelection,
    prepareCheckpoint,
    captureCheckpoint,
    dropCheckpoints,
    moveCheckpoints,
    copyCheckpoints,
    recordRecentDir,
    removeConversation,
    openTraceWriter: openExecutionTraceWriter,
    contextExtractorFor: (model, choice) =>
      createSessionContextExtractor(model, {
        readProviders: readHarnessProviderRegistry,
        ...(choice && { thoughtLevels: choice.thoughtLevels }),
      }),
  };
}
