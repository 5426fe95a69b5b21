/*
 * Runs an MCP server as a child process and exchanges JSON messages with it, one per line, over
 * stdin and stdout. Requests go through an `RpcChannel` to `write`; output is cut into lines,
 * parsed and handed back to the channel. Every way to end, from oversized output to the program's
 * exit, aborts `closing`, whose listener fails the waiting requests and stops the process.
 */
import { isAbsolute, resolve } from "node:path";
import type { JsonRecord } from "../../../shared/text/json-values.ts";
import { isInsideProject } from "../../files/path-containment.ts";
import type { Environment } from "../../harness/child/command/environment.ts";
import { LineReader } from "../../streams/line-reader.ts";
import { readMessages } from "../protocol/messages.ts";
import { outsideProject } from "../protocol/outside-project.ts";
import { endServer, startServerProcess } from "../protocol/server-process.ts";
import { MAX_BYTES, MAX_LOG_BYTES } from "./limits.ts";
import { RpcChannel } from "./rpc-channel.ts";
import type { Transport, TransportOptions } from "./transport.ts";

/** Starts the server's program and talks to it line by line. */
export function stdioTransport(
  { command, args = [], cwd = "" }: JsonRecord,
  folder: string,
  env: Environment,
  { timeout, firstTimeout = timeout, stringIds, closing }: TransportOptions,
): Transport {
  if (typeof command !== "string" || command === "") throw new Error("MCP stdio server needs a command");
  if (!isTextList(args)) throw new Error("Invalid MCP stdio arguments");
  if (typeof cwd !== "string") throw new Error("Invalid MCP working directory");
  const ownGroup = process.platform === "linux";
  // An empty `cwd` gives the child's folder itself, a relative one is resolved against it, and an
  // absolute one stands as it is.
  const place = resolve(folder, cwd);
  const program = { command, args, env, cwd: place };
  // Only the person's own definition names an absolute folder inside the project.
  const isChosen = isAbsolute(cwd) || !isInsideProject(place, folder);
  const server = startServerProcess({
    ...(isChosen ? program : outsideProject(program)),
    ownGroup,
  });

  const write = (frame: JsonRecord) =>
    new Promise<void>((done, fail) => {
      // Looks at what the program has not yet taken in, before this frame is added, so a program
      // that stops reading can't make the buffer grow on and on.
      if (server.stdin.writableLength > MAX_BYTES) fail(new Error("MCP input exceeds the size limit"));
      else server.stdin.write(`${JSON.stringify(frame)}\n`, (error) => (error ? fail(error) : done()));
    });
  const channel = new RpcChannel(write, timeout, stringIds);
  const { signal } = closing;
  // Until the first message the longer `firstTimeout` applies, since the program may still be
  // installing.
  let hasAnswered = false;
  const end = (reason: string) => closing.abort(new Error(reason));
  const close = () => {
    // The requests fail before the process is stopped, so they report the original reason and not
    // the exit that follows. Later aborts change nothing.
    channel.fail(signal.reason);
    endServer(server, ownGroup, hasAnswered);
  };
  signal.addEventListener("abort", close, { once: true });

  const lines = new LineReader(MAX_BYTES);
  /** What the program has written since its last message. */
  let chatter = 0;
  // Lines without a message add their length plus one for the line break: two log lines of 99
  // characters make 200. A line with a message sets the count back to 0, so ordinary logging
  // between answers is tolerated.
  server.stdout.on("data", (chunk: Buffer) => {
    const fits = lines.read(chunk, (line) => {
      const messages = readMessages(line);
      chatter = messages.length > 0 ? 0 : chatter + line.length + 1;
      if (chatter > MAX_LOG_BYTES) end("Invalid MCP stdio response");
      hasAnswered ||= messages.length > 0;
      for (const message of messages) channel.receive(message);
      return !signal.aborted;
    });
    if (!fits) end("MCP response exceeds the size limit");
  });
  // Reads and discards the error output; a full pipe would block the program.
  server.stderr.resume();
  // Without a listener, a write to a program that has gone would raise an uncaught error in the
  // host.
  server.stdin.on("error", () => end("MCP server input closed"));
  server.on("error", () => end("MCP server could not start"));
  server.on("exit", () => end("MCP server exited"));
  return {
    request: (method, params) => channel.request(method, params, hasAnswered ? timeout : firstTimeout),
    notify: (method) => channel.notify(method),
  };
}

const isTextList = (value: unknown): value is string[] =>
  Array.isArray(value) && value.every((item) => typeof item === "string");
