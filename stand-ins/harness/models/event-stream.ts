import { request as requestHttp } from "node:http";
import { StringDecoder } from "node:string_decoder";
import { asRecord, asString, type JsonRecord } from "../../../src/shared/text/json-values.ts";

const MAX_ERROR_CHARACTERS = 2000;
/** What is shorter is no key but a version, or the word that a local server wants in its place. */
const MIN_SECRET_CHARACTERS = 12;

/** A model could not answer; the message is for the person. */
export class ModelFailure extends Error {}

/** Posts `body` and gives the JSON of each event as it arrives. There is no time limit: models may think long. */
export async function* postForEvents(
  url: string,
  headers: Record<string, string>,
  body: JsonRecord,
  signal: AbortSignal,
): AsyncGenerator<JsonRecord> {
  const target = new URL(url);
  const request = target.protocol === "https:" ? (await import("node:https")).request : requestHttp;
  const bytes = Buffer.from(JSON.stringify(body));
  const response = await new Promise<import("node:http").IncomingMessage>(function post(resolve, reject) {
    const exchange = request(target, {
      method: "POST",
      headers: {
        ...headers,
        "content-type": "application/json",
        accept: "text/event-stream",
        "content-length": bytes.length,
      },
      signal,
    });
    exchange.on("response", resolve);
    exchange.on("error", (error: NodeJS.ErrnoException) => {
      // The server had just closed the connection of the request before: this one never reached it.
      if (exchange.reusedSocket && error.code === "ECONNRESET" && !signal.aborted)
        return post(resolve, reject);
      reject(signal.aborted ? error : new ModelFailure(`${target.host} can't be reached: ${error.message}`));
    });
    exchange.end(bytes);
  });
  const status = response.statusCode ?? 0;
  if (status !== 200) throw new ModelFailure(withoutSecrets(await refusal(status, response), headers));
  if (!response.headers["content-type"]?.includes("text/event-stream")) {
    response.destroy();
    throw new ModelFailure("The model's answer is no event stream.");
  }
  let isComplete = false;
  try {
    for await (const event of readEvents(response.iterator({ destroyOnReturn: false }))) {
      isComplete = LAST_EVENTS.has(String(event.type));
      yield event;
    }
    isComplete = true;
  } catch (error) {
    if (signal.aborted || error instanceof ModelFailure) throw error;
    throw new ModelFailure(`The model's answer broke off: ${(error as Error).message}`);
  } finally {
    // Read to its end, the connection serves the next request too; whoever gave up early wants no more of it.
    if (isComplete) response.resume();
    else response.destroy();
  }
}

/** After these nothing more is read. */
const LAST_EVENTS = new Set(["message_stop", "response.completed", "response.incomplete"]);

async function* readEvents(chunks: AsyncIterable<Buffer>): AsyncGenerator<JsonRecord> {
  const decoder = new StringDecoder("utf8");
  let pending = "";
  let data: string[] = [];
  for await (const chunk of chunks) {
    pending += decoder.write(chunk);
    const lines = pending.split("\n");
    pending = lines.pop() ?? "";
    for (const raw of lines) {
      const line = raw.endsWith("\r") ? raw.slice(0, -1) : raw;
      if (line.startsWith("data:")) {
        data.push(line.slice(line[5] === " " ? 6 : 5));
      } else if (line === "" && data.length > 0) {
        const text = data.join("\n");
        data = [];
        if (text === "[DONE]") return;
        yield readEvent(text);
      }
    }
  }
  if (data.length > 0 || pending !== "") throw new ModelFailure("The model's answer ends inside an event.");
}

function readEvent(text: string): JsonRecord {
  try {
    const event = asRecord(JSON.parse(text));
    if (event) return event;
  } catch {
    // Told below, like any other event that is no object.
  }
  throw new ModelFailure(`An event of the model's answer is no JSON object: ${text.slice(0, 200)}`);
}

async function refusal(status: number, response: AsyncIterable<Buffer>): Promise<string> {
  let text = "";
  for await (const chunk of response) {
    text += chunk.toString("utf8");
    if (text.length > MAX_ERROR_CHARACTERS) break;
  }
  return `The model's server answered ${status}: ${errorText(text)}`;
}

/** Some servers repeat the key that they refuse, and their reason ends up in the conversation. */
function withoutSecrets(text: string, headers: Record<string, string>): string {
  const values = Object.values(headers).map((value) => value.replace(/^Bearer /, ""));
  const secrets = values.filter(({ length }) => length >= MIN_SECRET_CHARACTERS);
  return secrets.reduce((kept, secret) => kept.replaceAll(secret, "…"), text);
}

/** The message inside an error body, in whichever of the usual places it stands. */
export function errorText(body: string): string {
  try {
    const record = asRecord(JSON.parse(body));
    const error = asRecord(record?.error);
    const message = asString(error?.message) ?? asString(record?.error) ?? asString(record?.message);
    if (message) return message;
  } catch {
    // Not JSON: shown as it is.
  }
  return body.trim().slice(0, MAX_ERROR_CHARACTERS) || "(no reason given)";
}
