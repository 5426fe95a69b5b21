/*
 * Links this process's standard streams to the daemon that serves a folder. A daemon found at the
 * endpoint is first asked for its build: the same build is used at once, while another is retired,
 * and its lock must be gone before a new process is launched. Questions and the bridge use the
 * same socket in turn, so an answered question leaves it paused and without its own listeners for
 * the next reader. A failed step rejects the whole join.
 */
import { spawn } from "node:child_process";
import { randomUUID } from "node:crypto";
import { existsSync } from "node:fs";
import { connect, type Socket } from "node:net";
import { setTimeout as pause } from "node:timers/promises";
import { loginPath } from "../../host/environment/login-path.ts";
import { LineReader } from "../../host/streams/line-reader.ts";
import { REMOTE_MAX_FRAME_BYTES } from "../../shared/sessions/remote-target.ts";
import { asRecord, asString } from "../../shared/text/json-values.ts";
import type { DaemonPlace } from "./daemon.ts";

const LOOK_EVERY_MS = 100;
const READY_WITHIN_MS = 30_000;
const GONE_WITHIN_MS = 15_000;
const ANSWER_WITHIN_MS = 10_000;

/** Connects this process's streams with the folder's daemon, and starts one if there is none of this build. */
export async function joinDaemon(place: DaemonPlace, program: string): Promise<void> {
  const { endpoint, build } = place;
  const running = await tryConnect(endpoint);
  const hello = running && (await ask(running, "remote/hello"));
  if (running && asRecord(hello?.result)?.runtimeBuild === build) {
    await bridge(running, hello?.rest);
    return;
  }
  if (running) await retire(running, endpoint);
  await bridge(await launch(place, program));
}

/**
 * A daemon with running turns refuses, because the empty params don't ask it to end its work. The
 * error then leaves through joinDaemon, and that daemon goes on.
 */
async function retire(running: Socket, endpoint: string): Promise<void> {
  await ask(running, "remote/retire");
  running.destroy();
  // The daemon gives up its lock last, after its runtime is disposed and the socket file removed.
  // One launched earlier would find the lock held and quit.
  for (let waited = 0; existsSync(`${endpoint}.lock`); waited += LOOK_EVERY_MS) {
    if (waited >= GONE_WITHIN_MS) {
      throw new Error("The earlier remote runtime is still shutting down. Reconnect shortly.");
    }
    await pause(LOOK_EVERY_MS);
  }
}

async function launch(place: DaemonPlace, program: string): Promise<Socket> {
  const { root, workspaceId, store, ompPath, endpoint } = place;
  let hasFailed = false;
  const places = ["--root", root, "--workspace", workspaceId, "--store", store, "--omp", ompPath];
  const daemon = spawn(process.execPath, [program, "--daemon", ...places], {
    detached: true,
    stdio: "ignore",
    windowsHide: true,
    env: { ...process.env, PATH: await loginPath(process.env), DO_NOT_TRACK: "1" },
  });
  // A program that can't be started is reported by this event and not by a throw, so the loop
  // below looks at the flag after each pause.
  daemon.once("error", () => {
    hasFailed = true;
  });
  daemon.unref();
  for (let waited = 0; waited < READY_WITHIN_MS; waited += LOOK_EVERY_MS) {
    await pause(LOOK_EVERY_MS);
    if (hasFailed) throw new Error("Could not launch the remote runtime.");
    // When two processes launch at once, the daemon that misses the lock quits, and both processes
    // find the other daemon here.
    const socket = await tryConnect(endpoint);
    if (socket) return socket;
  }
  throw new Error(
    "The remote runtime did not become ready. Check the runtime executable and workspace permissions.",
  );
}

function tryConnect(endpoint: string): Promise<Socket | undefined> {
  return new Promise((settle) => {
    const socket = connect(endpoint);
    const fail = () => settle(undefined);
    socket.once("error", fail);
    socket.once("connect", () => {
      socket.off("error", fail);
      settle(socket);
    });
  });
}

/** Copies bytes in both directions until the connection closes. */
function bridge(socket: Socket, arrived?: Buffer): Promise<void> {
  return new Promise((settle, fail) => {
    // Destroying the socket without an error leads to "close", so a signal or a broken output
    // settles the bridge instead of failing it.
    const end = () => socket.destroy();
    socket.once("error", fail);
    socket.once("close", () => settle());
    process.stdout.once("error", end);
    process.once("SIGTERM", end);
    process.once("SIGINT", end);
    // Bytes after the daemon's first answer belong to the desktop, and may be the beginning of an event.
    if (arrived?.length) process.stdout.write(arrived);
    socket.pipe(process.stdout);
    process.stdin.pipe(socket);
  });
}

/** Sends a request to a daemon before the connection is passed on. `rest` contains the bytes after the answer. */
function ask(socket: Socket, method: string): Promise<{ result: unknown; rest: Buffer }> {
  return new Promise((settle, fail) => {
    const id = randomUUID();
    const lines = new LineReader(REMOTE_MAX_FRAME_BYTES);
    const end = (finish: () => void) => {
      clearTimeout(timer);
      socket.off("data", read).off("error", broken).off("close", lost);
      socket.pause();
      finish();
    };
    const refuse = (reason: string) => {
      end(() => fail(new Error(reason)));
      socket.destroy();
    };
    const broken = ({ message }: Error) => refuse(message);
    const lost = () => refuse("The previous remote runtime disconnected during its version check.");
    const read = (chunk: Buffer) => {
      let left = chunk;
      const take = (line: string) => {
        // The line's end is in this chunk even if its start came in an earlier one, so the bytes
        // after the first line feed are those not yet taken. With two lines in a chunk, the second
        // call cuts from what the first one left.
        left = left.subarray(left.indexOf(LINE_FEED) + 1);
        const frame = asRecord(JSON.parse(line));
        // Other frames are events of running turns.
        if (frame?.id !== id) return true;
        if (frame.ok === true) end(() => settle({ result: frame.result, rest: left }));
        else refuse(asString(frame.error) ?? "The previous remote runtime refused the upgrade.");
        return false;
      };
      try {
        if (!lines.read(chunk, take)) refuse("The remote runtime version response was too large.");
      } catch {
        refuse("The previous remote runtime sent an invalid version response.");
      }
    };
    const timer = setTimeout(
      () => refuse("The previous remote runtime did not answer its version check."),
      ANSWER_WITHIN_MS,
    );
    // The resume is needed for a second question on the same socket: the first one paused it, and
    // adding a data listener doesn't undo an explicit pause.
    socket.on("data", read).once("error", broken).once("close", lost).resume();
    socket.write(`${JSON.stringify({ id, method, params: {} })}\n`);
  });
}

const LINE_FEED = 10;
