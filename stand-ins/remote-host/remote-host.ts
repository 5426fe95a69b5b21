import { createHash } from "node:crypto";
import {
  chmodSync,
  copyFileSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  realpathSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { fileURLToPath } from "node:url";
import { socketDirectory, socketName } from "../../src/host/remote/protocol/daemon-address.ts";
import { stateDirName } from "../../src/shared/brand/brand-record.ts";
import { harnessExecutable, repositoryRoot } from "../harness/executable.ts";
import { remoteInterpreter } from "./interpreter.ts";

const NOWHERE = "https://downloads.invalid";

/**
 * A host to practise with: this machine with another home, reached by an `ssh` of its own. What a desktop installs and
 * starts there is the real thing.
 */
export class PracticeHost {
  readonly folder: string;
  /** The home of whoever logs in. Something to work on lies in "dados". */
  readonly home: string;
  /** What a desktop has to be started with to reach it. */
  readonly environment: { PATH: string; VORQ_REMOTE_PINS: string };

  static async place(folder: string): Promise<PracticeHost> {
    const [harness, interpreter] = await Promise.all([harnessExecutable(), remoteInterpreter()]);
    const files = join(repositoryRoot(fileURLToPath(import.meta.url)), "stand-ins/remote-host");
    for (const name of ["bin", "programs", "downloads", "connections", "home/dados"]) {
      mkdirSync(join(folder, name), { recursive: true });
    }
    writeFileSync(join(folder, "home/dados/preco.txt"), "Preço: 10\n");
    const place = (name: string, to: string) => {
      copyFileSync(join(files, name), join(folder, to));
      chmodSync(join(folder, to), 0o755);
    };
    place("ssh", "bin/ssh");
    place("curl", "programs/curl");
    const node = join(folder, "programs/node");
    rmSync(node, { force: true });
    symlinkSync(interpreter, node);
    const system = `${process.platform}-${process.arch}`;
    copyFileSync(harness, join(folder, `downloads/omp-${system}`));
    const digest = createHash("sha256").update(readFileSync(harness)).digest("hex");
    const pins = {
      harness: { site: NOWHERE, digests: { [system]: digest } },
      // The host has one already.
      interpreter: { site: NOWHERE, digests: { [system]: "0".repeat(64) } },
    };
    writeFileSync(join(folder, "pins.json"), JSON.stringify(pins, null, 2));
    return new PracticeHost(folder);
  }

  private constructor(folder: string) {
    this.folder = folder;
    this.home = realpathSync(join(folder, "home"));
    this.environment = {
      PATH: `${join(folder, "bin")}:${process.env.PATH ?? ""}`,
      VORQ_REMOTE_PINS: join(folder, "pins.json"),
    };
  }

  /** Cuts every connection off, as a closed lid does. */
  cut(): void {
    for (const pid of readdirSync(join(this.folder, "connections"))) {
      end(-Number(pid), "SIGKILL");
      rmSync(join(this.folder, "connections", pid));
    }
  }

  /** Nobody gets through while it is unreachable. */
  set isReachable(isReachable: boolean) {
    if (isReachable) rmSync(join(this.folder, "down"), { force: true });
    else writeFileSync(join(this.folder, "down"), "");
  }

  /** How long it takes to reach the host. */
  set delaySeconds(seconds: number) {
    writeFileSync(join(this.folder, "delay"), String(seconds));
  }

  /** Ends what serves its folders without a chance to clear up. */
  kill(): void {
    for (const pid of this.#daemons()) end(pid, "SIGKILL");
  }

  #daemons(): number[] {
    return this.#endpoints().flatMap((endpoint) => {
      const owner = `${endpoint}.lock/owner`;
      const pid = existsSync(owner) ? Number(readFileSync(owner, "utf8").split(":")[0]) : 0;
      return pid > 0 && end(pid, 0) ? pid : [];
    });
  }

  /** Where its daemons listen: the one thing that lies outside its folder. */
  #endpoints(): string[] {
    const workspaces = join(this.home, stateDirName(), "remote/workspaces");
    const keys = existsSync(workspaces) ? readdirSync(workspaces) : [];
    return keys.map((key) => join(socketDirectory(process.getuid?.() ?? "user"), socketName(key)));
  }

  async close(): Promise<void> {
    this.cut();
    for (const pid of this.#daemons()) end(pid, "SIGTERM");
    for (let looks = 0; looks < 50 && this.#daemons().length > 0; looks++) await pause(100);
    this.kill();
    for (const endpoint of this.#endpoints()) {
      for (const left of [endpoint, `${endpoint}.lock`]) rmSync(left, { recursive: true, force: true });
    }
    rmSync(this.folder, { recursive: true, force: true, maxRetries: 5 });
  }
}

/** Answers whether there was still something to end. */
function end(pid: number, signal: NodeJS.Signals | 0): boolean {
  try {
    return process.kill(pid, signal);
  } catch {
    return false;
  }
}
