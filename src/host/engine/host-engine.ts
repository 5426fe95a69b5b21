import { hostEnvironment } from "../environment/environment.ts";
import { captureCheckpoint, dropCheckpoints, moveCheckpoints } from "../git/checkpoint-capture.ts";
import type { AgentSink, LocalHarness } from "../harness/agent-harness.ts";
import { OmpChild } from "../harness/child/child-channel.ts";
import { resolveHarnessModel, resolveHarnessModelSelection } from "../harness/child/model-selection.ts";
import { prepareHarnessSpawn } from "../harness/child/prepare-spawn.ts";
import {
  discardHarnessSpawn,
  snapshotHarnessSpawn,
  writeSystemPromptFile,
} from "../harness/child/runtime-directory.ts";
import { ProjectMemoryStore } from "../memory/memory-store.ts";
import { readHarnessProviderRegistry } from "../models/custom-providers.ts";
import { createSessionContextExtractor } from "../sessions/context/model-extractor.ts";
import { recordRecentDir } from "../sessions/recent-folders.ts";
import * as hostRegistry from "../sessions/registry-store.ts";
import { removeTranscript, sweepOrphanTranscripts } from "../sessions/transcripts/transcript-cleanup.ts";
import { loadAgentInstructions } from "../subagents/instruction-files.ts";
import { openExecutionTraceWriter } from "../traces/trace-writer.ts";
import { createOmpHarness } from "./engine.ts";
import type { EngineOptions, EngineServices } from "./state/engine.ts";
import { withoutTurnRecords } from "./turn-records.ts";

/** The engine over the whole host. The options are what this program adds to it. */
export function createHostEngine(sink: AgentSink, options: EngineOptions = {}): LocalHarness {
  return createOmpHarness(sink, hostServices(), { mcpApps: hostEnvironment().mcpApps === true, ...options });
}

/** The rest of the host, as this program has it. */
function hostServices(): EngineServices {
  hostRegistry.makeRoomInRegistryWith(withoutTurnRecords);
  return {
    registry: {
      ...hostRegistry,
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
    contextExtractorFor: (model, choice) =>
      createSessionContextExtractor(model, {
        readProviders: readHarnessProviderRegistry,
        ...(choice && { thoughtLevels: choice.thoughtLevels }),
      }),
  };
}
