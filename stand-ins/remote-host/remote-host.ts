import { execFileSync } from "node:child_process";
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
import { connect } from "node:net";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { fileURLToPath } from "node:url";
import { socketDirectory, socketName } from "../../src/host/remote/protocol/daemon-address.ts";
import { stateDirName } from "../../src/shared/brand/brand-record.ts";
import { harnessExecutable, repositoryRoot } from "../harness/executable.ts";
import { remoteInterpreter } from "./interpreter.ts";

const NOWHERE = "https://downloads.invalid";

/**
 * A remote host for practice: this machine with another home folder, reached through a simulated `ssh`. What a
 * desktop installs and starts there is real.
 */
export class PracticeHost {
  readonly folder: string;
  /** The home folder of the remote user, with files to work on in "dados". */
  readonly home: string;
  /** The environment with which a desktop reaches this host. */
  readonly environment: { PATH: string; VORQ_REMOTE_PINS: string };

  static async place(folder: string): Promise<PracticeHost> {
    const [harness, interpreter] = await Promise.all([harnessExecutable(), remoteInterpreter()]);
    const files = join(repositoryRoot(fileURLToPath(import.meta.url)), "stand-ins/remote-host");
    for (const name of ["bin", "programs", "downloads", "connections", "home/dados"]) {
      mkdirSync(join(folder, name), { recursive: true });
    }
    writeFileSync(join(folder, "home/dados/preco.txt"), "Preço: 10\n");
    beginRepository(join(folder, "home/dados"));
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
      // Never downloaded, since the host already has one.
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

  /** Breaks all connections, as when a laptop is closed. */
  cut(): void {
    for (const pid of readdirSync(join(this.folder, "connections"))) {
      end(-Number(pid), "SIGKILL");
      rmSync(join(this.folder, "connections", pid));
    }
  }

  /** While false, every connection fails. */
  set isReachable(isReachable: boolean) {
    if (isReachable) rmSync(join(this.folder, "down"), { force: true });
    else writeFileSync(join(this.folder, "down"), "");
  }

  /** How long it takes to connect to the host. */
  set delaySeconds(seconds: number) {
    writeFileSync(join(this.folder, "delay"), String(seconds));
  }

  /**
   * Connects to the host's services like a desktop that then goes to sleep: it reads nothing and never disconnects.
   */
  sleeper(): () => void {
    const sockets = this.#endpoints()
      .filter((endpoint) => existsSync(endpoint))
      .map((path) => connect({ path, allowHalfOpen: true }).on("error", () => {}));
    return () => {
      for (const socket of sockets) socket.destroy();
    };
  }

  /** Kills the host's services, so that they can't clean up. */
  kill(): void {
    for (const pid of this.#daemons()) end(pid, "SIGKILL");
  }

  #daemons(): number[] {
    return this.#endpoints().flatMap((endpoint) => {
      const pid = ownerOf(`${endpoint}.lock`);
      return pid > 0 && end(pid, 0) ? pid : [];
    });
  }

  /** The sockets of the host's services, the only files outside its folder. */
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

/** Creates a separate repository, since git would otherwise treat the folder as part of the surrounding one. */
function beginRepository(folder: string): void {
  if (existsSync(join(folder, ".git"))) return;
  const author = ["-c", "user.name=Ana", "-c", "user.email=ana@example.com"];
  for (const words of [
    ["init", "-b", "main"],
    ["add", "."],
    [...author, "commit", "-m", "Primeira versão"],
  ]) {
    execFileSync("git", words, { cwd: folder, stdio: "ignore" });
  }
}

/** Returns whether the process still existed. */
function end(pid: number, signal: NodeJS.Signals | 0): boolean {
  try {
    return process.kill(pid, signal);
  } catch {
    return false;
  }
}

/** The process that holds a service's lock, or 0. One that is just ending takes its file away. */
function ownerOf(lock: string): number {
  try {
    return Number(readFileSync(join(lock, "owner"), "utf8").split(":")[0]);
  } catch {
    return 0;
  }
}
