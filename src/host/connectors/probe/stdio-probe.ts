/*
 * Starts a connector's program and exchanges JSON messages with it, one per line, over its
 * standard input and output. Lines from its output go to PendingAnswers, which settles the request
 * with the matching id; its error output is kept only to explain an early exit. A start error, too
 * much output or an abort fails the waiting requests and ends the program. Closing ends it too,
 * and the ending is done once even when several of these meet.
 */
import { resolve } from "node:path";
import { stripVTControlCharacters } from "node:util";
import type { McpServerEntry } from "../../../shared/connectors/server-entry.ts";
import { t } from "../../../shared/language/ui-language.ts";
import { cutText } from "../../../shared/text/cut-text.ts";
import { errorMessage } from "../../../shared/text/error-message.ts";
import type { JsonRecord } from "../../../shared/text/json-values.ts";
import { isDirectory } from "../../files/is-directory.ts";
import { LineReader } from "../../streams/line-reader.ts";
import { inheritedEnvironment, outsideProject } from "../protocol/outside-project.ts";
import { endServer, signalServer, startServerProcess } from "../protocol/server-process.ts";
import type { ProbeConnection, ProbeOptions } from "./probe-client.ts";
import { commandNotFound, noCommand, ProbeFailure } from "./probe-failure.ts";
import { PendingAnswers } from "./rpc-answer.ts";

/** Limit for each of the program's two outputs during the whole probe. */
const MAX_OUTPUT_BYTES = 1_048_576;
/**
 * Checked before a chunk is added, so the kept text can exceed this by part of one chunk.
 */
const MAX_COMPLAINT = 16_384;
const MAX_REASON = 300;

export function connectByPipes(
  { command, args = [], env, cwd }: McpServerEntry,
  options: ProbeOptions,
  signal: AbortSignal,
): ProbeConnection {
  if (!command) throw noCommand();
  const ownGroup = process.platform !== "win32";
  // The entry's own variables win over the others, and an environment from the options replaces
  // the inherited one instead of adding to it.
  const server = start(command, args, { ...(options.env ?? inheritedEnvironment()), ...env }, cwd, ownGroup);
  const send = (message: JsonRecord) =>
    void server.stdin.write(`${JSON.stringify({ jsonrpc: "2.0", ...message })}\n`);
  const answers = new PendingAnswers(send);
  let hasAnswered = false;
  let isEnded = false;
  const end = () => {
    if (!isEnded) endServer(server, ownGroup, hasAnswered);
    isEnded = true;
  };
  const fail = (error: unknown) => {
    // This comes before the ending: PendingAnswers keeps the first reason, so the early exit
    // reported when the program closes can't cover up the real one.
    answers.fail(error);
    end();
  };
  const stop = () => fail(signal.reason);
  signal.addEventListener("abort", stop, { once: true });

  // A command that can't be found is reported here, after the start has returned, and not as an
  // exception.
  server.on("error", (error: NodeJS.ErrnoException) => fail(startFailure(command, cwd, error)));
  let complaint = "";
  // Programs that the server started may hold its pipes open, which would delay the close event,
  // so what is left of its group is killed.
  server.on("exit", () => signalServer(server, "SIGKILL", ownGroup));
  // Its last output has been read by now.
  server.on("close", () =>
    answers.fail(new ProbeFailure([exitedEarly(), ...reasonIn(complaint)].join("\n"))),
  );
  // Writing to a program that has gone raises an error on this stream, and without a listener it
  // would be uncaught.
  server.stdin.on("error", fail);
  const lines = new LineReader(MAX_OUTPUT_BYTES);
  let written = 0;
  server.stdout.on("data", (chunk: Buffer) => {
    // Counts the whole output, so many short lines reach the limit just as one long line does.
    written += chunk.length;
    if (written > MAX_OUTPUT_BYTES) return fail(new ProbeFailure(outputTooLarge()));
    lines.read(chunk, (line) => {
      answers.receive(line);
      return true;
    });
  });
  let complained = 0;
  server.stderr.on("data", (chunk: Buffer) => {
    complained += chunk.length;
    if (complaint.length < MAX_COMPLAINT) complaint += chunk.toString("utf8");
    // Too much error output is no failure, unlike too much standard output; only the reading
    // stops.
    if (complained > MAX_OUTPUT_BYTES) server.stderr.destroy();
  });

  return {
    async request(id, method, params) {
      const answer = answers.wait(id);
      send({ id, method, params });
      // Awaited before the flag is set, so that the flag stays false when the request fails. An
      // answer that holds an error sets it too.
      await answer;
      hasAnswered = true;
      return answer;
    },
    notify: async (method) => send({ method }),
    close() {
      // Without this, an abort after the probe is done would still call the handler.
      signal.removeEventListener("abort", stop);
      end();
    },
  };
}

function start(
  command: string,
  args: readonly string[],
  env: Record<string, string | undefined>,
  cwd: string | undefined,
  ownGroup: boolean,
) {
  try {
    // The workbench's own folder may be a project.
    const program = cwd
      ? { command, args, env, cwd }
      : outsideProject({ command, args, env, cwd: resolve() });
    return startServerProcess({ ...program, ownGroup });
  } catch (error) {
    const reason = errorMessage(error);
    throw new ProbeFailure(
      t(`Não foi possível iniciar o comando: ${reason}`, `Couldn't start the command: ${reason}`),
    );
  }
}

function startFailure(command: string, cwd: string | undefined, error: NodeJS.ErrnoException): ProbeFailure {
  if (error.code === "ENOENT") {
    // Node.js reports ENOENT for a missing working folder as well, so the folder is checked before
    // the command is blamed.
    const hasFolder = !cwd || isDirectory(cwd);
    return new ProbeFailure(hasFolder ? commandNotFound(command) : folderNotFound(cwd));
  }
  const reason = errorMessage(error);
  return new ProbeFailure(
    t(`Falha ao executar o comando: ${reason}`, `Failed to run the command: ${reason}`),
  );
}

/** A program that lacks something mostly says so before it ends, in the middle of other output. */
function reasonIn(complaint: string): string[] {
  const lines = stripVTControlCharacters(complaint)
    .split("\n")
    .map((line) => line.trim())
    .filter((line) => line !== "");
  // From "Starting", "Error: KEY is required" and "Bye" the second line is taken; with no telling
  // word in any line, the last one is.
  const reason = lines.find((line) => /error\b|required|missing|not found|must /i.test(line)) ?? lines.at(-1);
  return reason === undefined ? [] : [cutText(reason, MAX_REASON)];
}

const folderNotFound = (folder: string) =>
  t(`A pasta não existe: ${folder}`, `The folder doesn't exist: ${folder}`);

const exitedEarly = () => t("O servidor encerrou antes de responder.", "The server exited before answering.");

const outputTooLarge = () =>
  t("A saída do servidor excede o limite seguro.", "The server's output exceeds the safe limit.");
