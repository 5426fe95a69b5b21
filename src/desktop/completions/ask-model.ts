import type { Readable } from "node:stream";
import { askGateway, readRecord } from "../../host/gateway/ask-gateway.ts";
import type { GatewayEndpoint } from "../../host/gateway/gateway-endpoint.ts";
import { GatewayError } from "../../host/gateway/gateway-error.ts";
import type { HttpAnswer } from "../../host/http/http-exchange.ts";
import { redactSecrets } from "../../host/sessions/context/tool-secrets.ts";
import { asRecord, asString, type JsonRecord, str } from "../../shared/text/json-values.ts";
import { chatCompletionsDialect } from "./chat-completions-dialect.ts";
import type { AnswerUsage, Conversation, Dialect, Question } from "./dialect.ts";
import { readEvents } from "./event-stream.ts";
import { imagesUnsupported, namesImageInput } from "./image-refusal.ts";
import { responsesDialect } from "./responses-dialect.ts";

const OPENROUTER_HOST = "openrouter.ai";
const MAX_ERROR_CHARS = 8192;

/**
 * Has a model go on with a conversation. Each piece of text goes to `onText` as it comes, none after `signal` has
 * fired. Answers what it used, when the model tells.
 */
export async function streamAnswer(
  endpoint: GatewayEndpoint,
  conversation: Conversation,
  onText: (text: string) => void,
  signal: AbortSignal,
): Promise<AnswerUsage | undefined> {
  const dialect = dialectOf(endpoint);
  const { body } = await ask(
    endpoint,
    dialect,
    dialect.conversation(conversation),
    "text/event-stream",
    signal,
  );
  let usage: AnswerUsage | undefined;
  let failure: { told: unknown } | undefined;
  await readEvents(body, (event) => {
    signal.throwIfAborted();
    const part = dialect.readEvent(event);
    if (part.text) onText(part.text);
    if (part.usage) usage = part.usage;
    if ("failure" in part) failure = { told: part.failure };
    return !part.isLast;
  });
  signal.throwIfAborted();
  if (failure) throw modelFailure(failure.told);
  return usage;
}

/** The text with which a model answers one question; "" when it has none. */
export async function completeText(
  endpoint: GatewayEndpoint,
  question: Question,
  timeoutMs: number,
): Promise<string> {
  const dialect = dialectOf(endpoint);
  const signal = AbortSignal.timeout(timeoutMs);
  const answer = await ask(endpoint, dialect, dialect.question(question), "application/json", signal);
  return dialect.answerText(await readRecord(answer));
}

function dialectOf({ baseUrl }: GatewayEndpoint): Dialect {
  const isOpenRouter = `.${new URL(baseUrl).host}`.endsWith(`.${OPENROUTER_HOST}`);
  return isOpenRouter ? chatCompletionsDialect : responsesDialect;
}

async function ask(
  endpoint: GatewayEndpoint,
  dialect: Dialect,
  body: JsonRecord,
  accept: string,
  signal: AbortSignal,
): Promise<HttpAnswer> {
  const answer = await askGateway(endpoint, endpoint.baseUrl + dialect.path, {
    method: "POST",
    headers: { accept, "content-type": "application/json", ...dialect.headers() },
    body: JSON.stringify(body),
    signal,
  });
  const { status } = answer;
  if (status >= 200 && status <= 299) return answer;
  const isRefusal = status >= 400 && status <= 499;
  const message = isRefusal ? await beginningOf(answer.body) : "";
  answer.body.destroy();
  throw new GatewayError({ kind: "http", status, message });
}

/** What a refusal says, without the credentials that it may repeat. */
async function beginningOf(body: Readable): Promise<string> {
  let text = "";
  try {
    for await (const chunk of body.setEncoding("utf8")) {
      text += chunk;
      if (text.length >= MAX_ERROR_CHARS) break;
    }
  } catch {
    // The status tells enough.
  }
  return redactSecrets(text.slice(0, MAX_ERROR_CHARS)).replace(
    /\bbearer\s+[\w.~+/=-]+/gi,
    "Bearer [redacted]",
  );
}

/** The model's own words never reach a person; that it takes no images does. */
function modelFailure(told: unknown): GatewayError {
  const message = namesImageInput(failureText(told)) ? imagesUnsupported() : "";
  return new GatewayError({ kind: "model-failure", message });
}

function failureText(told: unknown): string {
  const record = asRecord(told);
  return record ? (asString(record.message) ?? failureText(record.error)) : str(told);
}
