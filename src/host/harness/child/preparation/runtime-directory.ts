import { randomUUID } from "node:crypto";
import { readdirSync, readFileSync, rmSync } from "node:fs";
import { basename, dirname, join, resolve } from "node:path";
import { errorMessage } from "../../../../shared/text/error-message.ts";
import { log } from "../../../diagnostics/log.ts";
import { writePrivateFile } from "../../../files/private-file.ts";
import { isRunning } from "../../../state/running-process.ts";
import { ensureDir, storeRoot } from "../../../state/state-directory.ts";
import type { HarnessDirectories } from "../command/environment.ts";
import type { HarnessSpawn } from "./prepared-spawn.ts";

// Each host process has a folder of its own for its files; the conversations of all are in a common one.
const AGENT_DIR_PREFIX = "agent-vscode-";
const SPAWN_DIR_PREFIX = "session-";

export interface HarnessRuntimePaths extends HarnessDirectories {
  configFile: string;
  modelsFile: string;
  connectorsDir: string;
  mcpFile: string;
}

export const harnessRuntimeDir = (root = storeRoot()) => resolve(root, "harness");

export function harnessPaths(root: string, processId = process.pid): HarnessRuntimePaths {
  const runtimeDir = harnessRuntimeDir(root);
  const agentDir = join(runtimeDir, `${AGENT_DIR_PREFIX}${processId}`);
  const connectorsDir = join(agentDir, "connectors");
  return {
    runtimeDir,
    agentDir,
    sessionDir: join(runtimeDir, "sessions"),
    configFile: join(agentDir, "config.yml"),
    modelsFile: join(agentDir, "models.yml"),
    connectorsDir,
    mcpFile: join(connectorsDir, ".mcp.json"),
  };
}

/**
 * Gives a child its own copies of the prepared files, since no two may share a configuration or a system prompt. Not
 * `async`, so that the shared files can't change before they are copied.
 */
export function snapshotHarnessSpawn(prepared: HarnessSpawn): HarnessSpawn {
  const processDir = join(prepared.runtimeDir, `${AGENT_DIR_PREFIX}${process.pid}`);
  const agentDir = ensureDir(join(processDir, `${SPAWN_DIR_PREFIX}${randomUUID()}`));
  const { systemPromptFile: _, ...kept } = prepared;
  const copy: HarnessSpawn = {
    ...kept,
    agentDir,
    configFile: join(agentDir, "config.yml"),
    modelsFile: join(agentDir, "models.yml"),
    // Not the name that the harness looks for: the host reads this file and provides the connectors itself.
    mcpFile: join(agentDir, "host-mcp.json"),
    environment: { ...prepared.environment },
    modelSelections: prepared.modelSelections.map((selection) => ({ ...selection })),
  };
  try {
    for (const file of ["configFile", "modelsFile", "mcpFile"] as const) {
      writePrivateFile(copy[file], readFileSync(prepared[file], "utf8"));
    }
    return copy;
  } catch (error) {
    rmSync(agentDir, { recursive: true, force: true });
    throw error;
  }
}

/** Writes the text that is added to the harness's system prompt into the child's folder. */
export function writeSystemPromptFile(prepared: HarnessSpawn, text: string): HarnessSpawn {
  const systemPromptFile = join(dirname(prepared.configFile), "system-prompt.md");
  writePrivateFile(systemPromptFile, text);
  return { ...prepared, systemPromptFile };
}

/** Removes the files of a child that was never started. */
export function discardHarnessSpawn({ agentDir }: HarnessDirectories): void {
  if (basename(agentDir).startsWith(SPAWN_DIR_PREFIX)) removeFolder(agentDir);
}

const sweptRoots = new Set<string>();

/** Removes the folders of host processes that have ended, once for each runtime directory. */
export function sweepStaleAgentDirs(root: string, ownerPid = process.pid): void {
  const runtimeDir = harnessRuntimeDir(root);
  if (sweptRoots.has(runtimeDir)) return;
  sweptRoots.add(runtimeDir);
  for (const name of entriesOf(runtimeDir)) {
    const owner = name.startsWith(AGENT_DIR_PREFIX) ? name.slice(AGENT_DIR_PREFIX.length) : "";
    if (owner === "" || Number(owner) === ownerPid || isRunning(Number(owner))) continue;
    removeFolder(join(runtimeDir, name));
  }
}

function entriesOf(folder: string): string[] {
  try {
    return readdirSync(folder);
  } catch {
    return [];
  }
}

function removeFolder(folder: string): void {
  try {
    rmSync(folder, { recursive: true, force: true });
  } catch (error) {
    log("omp", "falha ao remover diretório órfão:", errorMessage(error));
  }
}
