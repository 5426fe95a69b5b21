/*
 * Connects the engine to the stores, files and processes of the host. createHostEngine hands
 * createEngine the sink, one table of services and a set of options. Connectors enter on both
 * sides: as options that the engine asks for tool names, and inside prepareSpawn, where they are
 * added to what a child is spawned with. The two helpers at the end reduce the configuration on
 * disk to one string, so that a change in it shows as a different string.
 */
import { readMcpCredentialsResult } from "../connectors/servers/credentials-file.ts";
import { mcpFilePath } from "../connectors/servers/server-registry.ts";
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
import { harnessProvidersFile, readHarnessProviderRegistry } from "../models/custom-providers.ts";
import { pluginsFile } from "../plugins/registry/plugin-folders.ts";
import type { AgentSink, LocalRunner } from "../runners/session-runner.ts";
import { createSessionContextExtractor } from "../sessions/context/model-extractor.ts";
import { recordRecentDir } from "../sessions/recent-folders.ts";
import * as hostRegistry from "../sessions/registry-store.ts";
import { removeConversation } from "../sessions/transcripts/transcript-cleanup.ts";
import { readJsonResult } from "../state/json-file.ts";
import { storeRoot } from "../state/state-directory.ts";
import { loadAgentInstructions } from "../subagents/instruction-files.ts";
import { openExecutionTraceWriter } from "../traces/trace-writer.ts";
import { createEngine } from "./create-engine.ts";
import { carryOverTurns } from "./records/carry-over-turns.ts";
import { storedTurns } from "./records/turn-log.ts";
import type { AgentConnectors, EngineOptions, EngineServices } from "./state/engine.ts";
import { delegation } from "./subagents/delegation.ts";
import { pluginHooks } from "./turn/lifecycle-hooks.ts";

/** Creates the engine with the services of the whole host; the options are this program's additions. */
export function createHostEngine(
  sink: AgentSink,
  { connectors, ...options }: EngineOptions = {},
): LocalRunner {
  // Spreads run in order, so a caller's own options win over everything set here. A caller that
  // passes extend replaces both the plugin hooks and delegation.
  return createEngine(sink, hostServices(connectors), {
    ...(connectors && {
      restrictConnectors: connectors.restrict,
      // Wrapped in functions so that the connectors are asked at each call, not once when the
      // engine is created.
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
  const turns = storedTurns();
  // Runs before the engine is created and given the same turn store.
  carryOverTurns(turns);
  return {
    registry: {
      ...hostRegistry,
      // A null from the registry counts as not gone, so a failed lookup does not pass for a
      // deleted session. With only "a" stored, "b" is gone and "a" is not.
      isGone: (sessionId) => {
        const stored = hostRegistry.storedSessions();
        return stored !== null && !Object.hasOwn(stored, sessionId);
      },
    },
    turns,
    memoryStore: new ProjectMemoryStore(),
    startChild: HarnessProcess.start,
    // The connectors come last in the spread and so replace a connectors value in the caller's
    // options.
    prepareSpawn: (preferred, options) =>
      prepareHarnessSpawn(preferred, { ...options, ...(connectors && { connectors: connectors.spawn }) }),
    configuration,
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

/**
 * Equal results mean that the three files, the servers' variables and the plugins' credentials are
 * as they were.
 */
function configuration(): string | undefined {
  try {
    const root = storeRoot();
    const files = [harnessProvidersFile(root), mcpFilePath(root), pluginsFile(root)].map(versionOf);
    const { servers, plugins } = readMcpCredentialsResult(root).value;
    // Tokens are renewed all the time, and no child gets one.
    const access = Object.entries(servers).map(([name, { variables, oauth }]) => [name, variables, !!oauth]);
    // OAuth data is reduced to a boolean: a renewed token leaves the string as it was, while
    // signing in or out changes it.
    return JSON.stringify([files, access, plugins]);
  } catch {
    // One unreadable file makes the whole answer unknown, rather than a string that lacks a part.
    return undefined;
  }
}

/**
 * A file that is not there gives null, which is a valid state to compare. A corrupt one throws,
 * which configuration turns into undefined.
 */
function versionOf(file: string): string | null {
  const read = readJsonResult(file);
  if (read.status === "corrupt") throw new Error(read.error);
  return read.status === "ok" ? read.version : null;
}
