/*
 * Runs one conversation with a connector's server and turns its outcome into a plain record. The
 * entry's transport picks how to connect, and what comes back has one common interface, so the
 * conversation itself is written once. Order matters: the answer to initialize comes first, then
 * the initialized notice, then the pages of tools one after another. One signal, made from the
 * time limit and the caller's own, goes to the connection and later tells which kind of failure to
 * report. The connection is closed on success and failure alike.
 */
import { productName } from "../../../shared/brand/brand-record.ts";
import type { McpToolInfo } from "../../../shared/connectors/connector-records.ts";
import { entryTransport, type McpServerEntry } from "../../../shared/connectors/server-entry.ts";
import { t } from "../../../shared/language/ui-language.ts";
import { drawableError, errorMessage } from "../../../shared/text/error-message.ts";
import { asArray, asRecord, asString, type JsonRecord } from "../../../shared/text/json-values.ts";
import type { Environment } from "../../harness/child/command/environment.ts";
import { timeLimit } from "../../waiting/time-limit.ts";
import { mcpAppCapabilities } from "../apps/tool-metadata.ts";
import { MCP_PROTOCOL_VERSION, METHOD_NOT_FOUND } from "../protocol/protocol-version.ts";
import { boundedTools } from "../servers/tool-list.ts";
import { connectByHttp } from "./http-probe.ts";
import { ProbeFailure } from "./probe-failure.ts";
import type { RpcAnswer } from "./rpc-answer.ts";
import { connectByEvents } from "./sse-probe.ts";
import { connectByPipes } from "./stdio-probe.ts";

const DEFAULT_TIMEOUT_MS = 20_000;
/**
 * Stops a server that hands out a new cursor with each page; the tools gathered up to then count
 * as the answer.
 */
const MAX_PAGES = 64;

export interface ProbeOptions {
  /** The environment of a server that is a program on this machine. */
  env?: Environment;
  /** Replaces the authorization in the server's own headers. */
  authorization?: string;
  signal?: AbortSignal;
  timeoutMs?: number;
  /** Tell the server that its apps can be shown. */
  apps?: boolean;
}

/**
 * On success the tools are filled and an error is absent; on failure the tools are empty and the
 * error is a sentence for a person.
 */
export interface McpProbeResult {
  ok: boolean;
  tools: McpToolInfo[];
  authRequired: boolean;
  serverName?: string;
  error?: string;
  status?: number;
  /**
   * Comes from the challenge header of a 401 answer, and is absent when that header names no such
   * address.
   */
  resourceMetadataUrl?: string;
}

/** A connection for one question. When it fails, all requests that wait for an answer fail. */
export interface ProbeConnection {
  /**
   * The id must differ from those still waiting: PendingAnswers keeps its requests by id, so a
   * second one with the same id would replace the first.
   */
  request(id: number, method: string, params: JsonRecord): Promise<RpcAnswer>;
  notify(method: string): Promise<void>;
  /** Ends the connection and the program that was started for it. */
  close(): unknown;
}

/** Asks a server once which tools it has. Never throws: a failure is part of the answer. */
export async function probeServer(
  entry: McpServerEntry,
  options: ProbeOptions = {},
): Promise<McpProbeResult> {
  // The limit spans the whole probe, with all its pages, and does not start anew for each request.
  const signal = timeLimit(options.timeoutMs ?? DEFAULT_TIMEOUT_MS, options.signal);
  let connection: ProbeConnection | undefined;
  try {
    // Connecting throws at once when the entry has no command or URL. Inside the try that becomes
    // a failed result, and the connection stays undefined for the finally block.
    connection = connect(entry, options, signal);
    const started = await ask(connection, 1, "initialize", {
      protocolVersion: MCP_PROTOCOL_VERSION,
      capabilities: mcpAppCapabilities(options.apps),
      clientInfo: { name: productName(), version: "1" },
    });
    await connection.notify("notifications/initialized");
    const tools = await askForTools(connection);
    const serverName = asString(asRecord(started?.serverInfo)?.name);
    return {
      ok: true,
      tools: boundedTools(tools),
      authRequired: false,
      ...(serverName !== null && { serverName }),
    };
  } catch (error) {
    // The signal is looked at before the error, because an abort also makes the waiting requests
    // fail, and their error would hide whether time ran out or the caller cancelled.
    if (signal.reason?.name === "TimeoutError") return failed(new ProbeFailure(noAnswerInTime()));
    if (signal.aborted) return failed(new ProbeFailure(t("Consulta cancelada.", "Probe cancelled.")));
    // Such a failure already has its wording, and perhaps a status, so it is passed on without the
    // general prefix below.
    if (error instanceof ProbeFailure) return failed(error);
    const reason = errorMessage(error);
    return failed(
      new ProbeFailure(
        t(`Falha ao contatar o servidor: ${reason}`, `Failed to contact the server: ${reason}`),
      ),
    );
  } finally {
    await connection?.close();
  }
}

function connect(entry: McpServerEntry, options: ProbeOptions, signal: AbortSignal): ProbeConnection {
  switch (entryTransport(entry)) {
    case "stdio":
      return connectByPipes(entry, options, signal);
    case "sse":
      return connectByEvents(entry, options, signal);
    case "http":
      return connectByHttp(entry, options, signal);
  }
}

async function askForTools(connection: ProbeConnection): Promise<unknown[]> {
  const tools: unknown[] = [];
  let cursor: string | null = null;
  for (let page = 0; page < MAX_PAGES; page++) {
    // Id 1 belongs to initialize, so page 0 asks with id 2 and page 63, the last possible, with id
    // 65. The first page sends no cursor.
    const listed = await ask(connection, 2 + page, "tools/list", cursor === null ? {} : { cursor });
    // A null answer adds nothing and has no cursor, so the loop ends there.
    tools.push(...(asArray(listed?.tools) ?? []));
    cursor = asString(listed?.nextCursor);
    if (cursor === null) break;
  }
  return tools;
}

async function ask(
  connection: ProbeConnection,
  id: number,
  method: string,
  params: JsonRecord,
): Promise<JsonRecord | null> {
  const { error, result } = await connection.request(id, method, params);
  if (!error) return asRecord(result);
  // A server without tools may not know this method, which counts as an empty list. The same code
  // in answer to initialize is still a refusal.
  if (method === "tools/list" && error.code === METHOD_NOT_FOUND) return null;
  const reason = drawableError(asString(error.message) ?? t("erro desconhecido", "unknown error"));
  throw new ProbeFailure(
    t(`O servidor recusou ${method}: ${reason}`, `The server refused ${method}: ${reason}`),
  );
}

function failed({ message, status, authRequired, resourceMetadataUrl }: ProbeFailure): McpProbeResult {
  return {
    ...{ ok: false, tools: [], authRequired, error: message },
    ...(status !== undefined && { status }),
    ...(resourceMetadataUrl !== undefined && { resourceMetadataUrl }),
  };
}

const noAnswerInTime = () => t("O servidor não respondeu a tempo.", "The server didn't answer in time.");
