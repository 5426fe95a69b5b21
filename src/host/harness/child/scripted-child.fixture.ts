/*
 * Runs a test's script as a real child process. The script is written behind a small prelude as an
 * executable in a temporary folder, an environment variable is pointed at it, and
 * `HarnessProcess.start` gets made-up spawn settings. Frames and exit reasons land in arrays that
 * go on filling after the return, so they are read only once the test has awaited what it expects.
 */
import { chmodSync, mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { onTestFinished, vi } from "vitest";
import { temporaryFolder } from "../../files/temporary-folder.fixture.ts";
import { HarnessProcess } from "./child-channel.ts";
import type { HarnessEventFrame } from "./harness-child.ts";
import type { HarnessSpawn } from "./preparation/prepared-spawn.ts";

/**
 * `further` wins over the defaults, but another `agentDir` in it doesn't move `configFile` and the
 * other paths built from the local one. No folder is created here.
 */
export function preparedSpawn(runtimeDir: string, further: Partial<HarnessSpawn> = {}): HarnessSpawn {
  const agentDir = join(runtimeDir, "session-1");
  return {
    runtimeDir,
    agentDir,
    sessionDir: join(runtimeDir, "sessions"),
    configFile: join(agentDir, "config.yml"),
    modelsFile: join(agentDir, "models.yml"),
    connectorsDir: "",
    mcpFile: join(agentDir, "host-mcp.json"),
    modelId: "practice",
    providerId: "vorq",
    providerModelId: "practice",
    contextWindow: 128_000,
    environment: {},
    modelSelections: [],
    modelChoices: [],
    ...further,
  };
}

interface ScriptOptions {
  signal?: AbortSignal;
  onFrame?(frame: HarnessEventFrame): void;
  interpreter?: string;
}

/**
 * Starts a child that runs `script`, in which `write(...frames)` sends frames in one piece and `onCommand` gets the
 * host's commands. Collects everything that the child's owner is told.
 */
export function startScript(
  script: string,
  { signal, onFrame, interpreter = process.execPath }: ScriptOptions = {},
) {
  const folder = temporaryFolder();
  const program = join(folder, "omp");
  writeFileSync(program, `#!${interpreter}\n${PRELUDE}\n${script}`);
  chmodSync(program, 0o700);
  vi.stubEnv("VORQ_HARNESS_BIN", program);

  const prepared = preparedSpawn(folder);
  mkdirSync(prepared.agentDir);
  const frames: HarnessEventFrame[] = [];
  const exits: string[] = [];
  const started = HarnessProcess.start(
    folder,
    "build",
    "auto",
    prepared,
    (frame) => {
      frames.push(frame);
      onFrame?.(frame);
    },
    (reason) => exits.push(reason),
    signal,
  );
  // A start that failed is ignored here, so that a test about such a failure doesn't fail again
  // while it cleans up.
  onTestFinished(async () => {
    vi.unstubAllEnvs();
    await started.then((child) => child.kill()).catch(() => undefined);
  });
  return { started, frames, exits, privateFolder: prepared.agentDir };
}

/**
 * `\\n` reaches the program as `\n`. `onCommand` is looked up for each line, so the script may
 * assign it later; until then commands are ignored.
 */
const PRELUDE = `
const write = (...frames) =>
  require("node:fs").writeSync(1, frames.map((frame) => JSON.stringify(frame) + "\\n").join(""));
const answer = ({ id }, data) => write({ type: "response", id, success: true, data });
let onCommand = () => {};
require("node:readline").createInterface({ input: process.stdin })
  .on("line", (line) => onCommand(JSON.parse(line)));
`;
