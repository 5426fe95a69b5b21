import { createHash, randomUUID } from "node:crypto";
import { readFile } from "node:fs/promises";
import { stateDirName } from "../../../shared/brand/brand-record.ts";
import { CONNECTING_STEPS } from "../../../shared/remote/connecting-steps.ts";
import type { RemoteBackend, RemoteEnvironment } from "../connection/remote-backend.ts";
import { RUNTIME_FILE, remoteInstallScript, stopInstallScript } from "./install-script.ts";
import { runtimePins } from "./runtime-pins.ts";

/** Where the workbench's program lies on the host. */
export interface RemoteDeployment {
  /** The release: the program, the agent, and the interpreter unless the host has its own. */
  directory: string;
  store: string;
  node: string;
  runtimeHash: string;
}

/** What this desktop brings to a host. */
export interface RuntimeSource {
  /** The program that serves a folder. */
  runtime: string;
  /** A file that says where the host downloads the rest. */
  pins: string;
}

interface DeployOptions {
  source: RuntimeSource;
  onProgress(text: string): void;
  signal: AbortSignal;
}

const INSTALL_TIMEOUT_MS = 900_000;
const CLEAN_UP_TIMEOUT_MS = 5000;

/** Sees to it that the host has the release that belongs to this desktop, whole. */
export async function deployRemoteRuntime(
  backend: Pick<RemoteBackend, "exec">,
  environment: RemoteEnvironment,
  { source, onProgress, signal }: DeployOptions,
): Promise<RemoteDeployment> {
  onProgress(CONNECTING_STEPS.check());
  const runtime = await readFile(source.runtime);
  const runtimeHash = sha256(runtime);
  const { harness, interpreter } = runtimePins(source.pins, environment);
  const store = `${environment.home}/${stateDirName()}`;
  const generation = sha256([runtimeHash, harness.sha256, interpreter.sha256].join(":"));
  const directory = `${store}/remote/runtimes/${generation}`;
  const nonce = randomUUID();
  const externalNode = environment.node;
  const install = remoteInstallScript({
    ...{ directory, runtimeHash, harness, interpreter, externalNode, nonce },
  });
  // Within braces a shell runs nothing before it has read everything, and the connection may break on the way.
  const script = `{\n${install}\n}`;
  // Some ssh servers refuse long commands, so the script comes over standard input too, before the program.
  const length = Buffer.byteLength(script);
  const readScript = `eval "$(dd bs=1 count=${length} 2>/dev/null)"`;
  const input = Buffer.concat([Buffer.from(script), runtime]);
  try {
    await backend.exec(["sh", "-c", readScript, nonce], { input, timeoutMs: INSTALL_TIMEOUT_MS, signal });
  } catch (error) {
    // The host may go on installing although the client is gone. If it can't be told, the next installation clears
    // up.
    await backend
      .exec(["sh", "-c", stopInstallScript(directory, nonce)], { timeoutMs: CLEAN_UP_TIMEOUT_MS })
      .catch(() => undefined);
    throw error;
  }
  return { directory, store, node: externalNode ?? `${directory}/node`, runtimeHash };
}

export const runtimeFile = ({ directory }: RemoteDeployment) => `${directory}/${RUNTIME_FILE}`;

export const sha256 = (content: string | Uint8Array) => createHash("sha256").update(content).digest("hex");
