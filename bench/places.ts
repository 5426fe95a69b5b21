/*
 * Times the remote connection in two ways: how fast events travel from a daemon to the desktop,
 * and how long reopening a workspace takes against a bare ssh command. For the first, the events
 * program is bundled and started as two children, one a daemon on a socket and one a plain pipe,
 * and both send the same number of events. For the second, a practice host takes the place of a
 * real one. Paths are relative, so it has to run from the repository's root, with the runtime
 * already built.
 */
import { createHash } from "node:crypto";
import { once } from "node:events";
import { mkdirSync, mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { build } from "esbuild";
import {
  collectProcess,
  spawnCommand,
  stopProcess,
} from "../src/desktop/remote/connection/client-process.ts";
import { connectRemote } from "../src/desktop/remote/connection/connect.ts";
import { buildRemoteCommand } from "../src/desktop/remote/connection/target-command.ts";
import { createRemoteTransport } from "../src/desktop/remote/connection/transport.ts";
import { RemoteWorkspaces } from "../src/desktop/remote/workspaces/workspaces.ts";
import {
  runtimeWorkspaceKey,
  socketDirectory,
  socketName,
} from "../src/host/remote/protocol/daemon-address.ts";
import type { RemoteTarget } from "../src/shared/sessions/remote-target.ts";
import { remoteInterpreter } from "../stand-ins/remote-host/interpreter.ts";
import { PracticeHost } from "../stand-ins/remote-host/remote-host.ts";
import { type Figure, medianTime } from "./figure.ts";

const RUNTIME = "dist/desktop/remote/server.cjs";
const EVENTS = 50_000;
const ROUNDS = 5;
const TARGET: RemoteTarget = { kind: "ssh", host: "estufa" };
/** To agree on keys takes a near host this long; the practice one would have nothing to do. */
const REACHED_AFTER_SECONDS = 0.2;

export const figures: Figure[] = [
  {
    // Events of an agent from the daemon through the connect process to the desktop, against the same lines in a pipe.
    name: "remote.rate",
    goal: ">=0.3",
    async measure() {
      const folder = mkdtempSync(join(tmpdir(), "vorq-bench-"));
      const source = join(folder, "events.cjs");
      await build({
        ...{ entryPoints: ["bench/remote/events.ts"], outfile: source, bundle: true },
        ...{ platform: "node", format: "cjs" },
      });
      const node = await remoteInterpreter();
      const run = async (...args: string[]) => {
        const child = spawnCommand({ command: node, args: [source, ...args, String(EVENTS)] });
        // The child writes a ready line once it is set up. Taking it here also keeps it out of the
        // lines that are counted later.
        await once(child.stdout, "data");
        return child;
      };
      const workspace = "0".repeat(32);
      const sockets = socketDirectory(process.getuid?.() ?? "user");
      mkdirSync(sockets, { recursive: true, mode: 0o700 });
      // Made from the same root, store and workspace that the connect process gets below. Changing
      // them in one place only would leave the two with different workspaces.
      const endpoint = join(sockets, socketName(runtimeWorkspaceKey(folder, folder, workspace)));
      const daemon = await run(endpoint, createHash("sha256").update(readFileSync(RUNTIME)).digest("hex"));
      const pipe = await run("--pipe", "");
      const connect = ["--connect", "--root", folder, "--workspace", workspace, "--store", folder];
      const transport = createRemoteTransport(
        spawnCommand({ command: node, args: [RUNTIME, ...connect, "--omp", source] }),
      );
      try {
        const ours = await medianTime(ROUNDS, async () => {
          // Listening starts before the request, or early events would go uncounted and the
          // promise would never settle.
          const heard = counted(EVENTS, (take) => transport.subscribe(() => take(1)));
          await transport.request("events");
          await heard;
        });
        const bare = await medianTime(ROUNDS, async () => {
          const read = counted(EVENTS, (take) => {
            const count = (chunk: Buffer) => take(linesIn(chunk));
            pipe.stdout.on("data", count);
            return () => pipe.stdout.off("data", count);
          });
          // What is written doesn't matter: input of any kind makes the child print one full set
          // of lines.
          pipe.stdin.write("go");
          await read;
        });
        return bare / ours;
      } finally {
        transport.close();
        for (const child of [daemon, pipe]) stopProcess(child);
        rmSync(folder, { recursive: true, force: true });
        rmSync(endpoint, { force: true });
      }
    },
  },
  {
    // A folder is opened again whose daemon runs, against the ssh client running `true` there.
    name: "remote.again",
    goal: "<=2",
    async measure() {
      const host = await PracticeHost.place(mkdtempSync(join(tmpdir(), "vorq-bench-")));
      const { PATH } = process.env;
      // Commands started from here on are looked up on the practice host's PATH, until the old
      // value is put back below.
      process.env.PATH = host.environment.PATH;
      const source = { runtime: RUNTIME, pins: host.environment.VORQ_REMOTE_PINS };
      const workspaces = new RemoteWorkspaces({
        connect: (workspace, options) => connectRemote(workspace, { ...options, source }),
        file: join(host.folder, "remote-workspaces.json"),
      });
      try {
        const { id } = await workspaces.attach({ requestId: "bench", target: TARGET, root: "~" });
        // Set only after the first attach, so that this one isn't slowed, while both medians below
        // are taken with the delay.
        host.delaySeconds = REACHED_AFTER_SECONDS;
        const again = await medianTime(ROUNDS, () => workspaces.reconnect(id));
        const bare = await medianTime(ROUNDS, () =>
          collectProcess(spawnCommand(buildRemoteCommand(TARGET, ["true"]))),
        );
        return again / bare;
      } finally {
        workspaces.dispose();
        await host.close();
        process.env.PATH = PATH;
      }
    },
  },
];

/** Settles when as many as `wanted` were taken. */
function counted(wanted: number, listen: (take: (count: number) => void) => () => unknown): Promise<void> {
  // The listen function gets the taker and returns its own undo. It must not take the last ones
  // before it returns, since stop isn't set until then. With 5 wanted, chunks of 3 and 2 leave 2
  // and then 0, which settles it.
  return new Promise((done) => {
    let left = wanted;
    const stop = listen((count) => {
      left -= count;
      if (left > 0) return;
      stop();
      done();
    });
  });
}

function linesIn(chunk: Buffer): number {
  let lines = 0;
  // 10 is the newline byte, which in UTF-8 is never part of another character. A line cut between
  // two chunks counts once, in the chunk that holds its end.
  for (let at = chunk.indexOf(10); at >= 0; at = chunk.indexOf(10, at + 1)) lines++;
  return lines;
}
