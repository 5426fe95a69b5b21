import type { Readable } from "node:stream";
import { askGateway, readRecord } from "../../host/gateway/ask-gateway.ts";
import type { GatewayEndpoint } from "../../host/gateway/gateway-endpoint.ts";
import { GatewayError } from "../../host/gateway/gateway-error.ts";
import type { HttpAnswer } from "../../host/http/http-exchange.ts";
import { chatCompletions } from "../../host/models/dialects/chat-completions.ts";
import type {
  AnswerUsage,
  Conversation,
  ConversationDialect,
  Question,
} from "../../host/models/dialects/dialect.ts";
import { responses } from "../../host/models/dialects/responses.ts";
import { redactSecrets } from "../../host/sessions/context/tool-secrets.ts";
import { brand, productName } from "../../shared/brand/brand-record.ts";
import { t } from "../../shared/language/ui-language.ts";
import { asRecord, asString, type JsonRecord, str } from "../../shared/text/json-values.ts";
import { refusalReason } from "../../shared/text/refusal-reason.ts";
import { readRecords } from "./event-stream.ts";
import { imagesUnsupported, namesImageInput } from "./image-refusal.ts";

const OPENROUTER_HOST = "openrouter.ai";
const MAX_ERROR_CHARS = 8192;
/** Several times the length of any model's longest answer. */
const MAX_ANSWER_CHARS = 4_194_304;

/**
 * Lets a model continue a conversation. `onText` gets the text in pieces, and none after `signal` was aborted.
 * Answers the usage if the model reports it.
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
  let length = 0;
  let isOver = false;
  for await (const events of readRecords(body)) {
    signal.throwIfAborted();
    let text = "";
    for (const event of events) {
      const part = dialect.readEvent(event);
      text += part.text ?? "";
      usage = part.usage ?? usage;
      if ("failure" in part) failure = { told: part.failure };
      isOver = part.isLast === true;
      if (isOver) break;
    }
    if (text !== "") onText(text);
    length += text.length;
    if (length > MAX_ANSWER_CHARS) failure = { told: "The answer has no end." };
    if (isOver || failure) break;
  }
  signal.throwIfAborted();
  if (failure) throw modelFailure(failure.told);
  return usage;
}

/** A model's answer to a single question; "" when it has none. */
export async function completeText(
  endpoint: GatewayEndpoint,
  question: Question,
  timeoutMs: number,
): Promise<string> {
  const dialect = dialectOf(endpoint);
  const signal = AbortSignal.timeout(timeoutMs);
  const answer = await ask(endpoint, dialect, dialect.question(question), "application/json", signal);
  return dialect.answerTexts(await readRecord(answer)).join("");
}

const isOpenRouter = ({ baseUrl }: GatewayEndpoint) =>
  `.${new URL(baseUrl).host}`.endsWith(`.${OPENROUTER_HOST}`);

const dialectOf = (endpoint: GatewayEndpoint) => (isOpenRouter(endpoint) ? chatCompletions : responses);

/** Headers with the application's name, for services that show it. */
const introduction = () => ({
  "http-referer": new URL(brand().gateway.url).origin,
  "x-title": productName(),
});

async function ask(
  endpoint: GatewayEndpoint,
  dialect: ConversationDialect,
  body: JsonRecord,
  accept: string,
  signal: AbortSignal,
): Promise<HttpAnswer> {
  const answer = await askGateway(endpoint, endpoint.baseUrl + dialect.path, {
    method: "POST",
    headers: {
      accept,
      "content-type": "application/json",
      ...(isOpenRouter(endpoint) && introduction()),
    },
    body: JSON.stringify(body),
    signal,
  });
  const { status } = answer;
  if (status >= 200 && status <= 299) return answer;
  const isRefusal = status >= 400 && status <= 499;
  const message = isRefusal ? await beginningOf(answer.body) : "";
  answer.body.destroy();
  const model = str(body.model);
  // A reason that names the model comes from the gateway itself, so the address is right.
  if (status === 404 && refusalReason(message).includes(model)) {
    throw new GatewayError({ kind: "model-failure", message: notOffered(model) });
  }
  throw new GatewayError({ kind: "http", status, message });
}

const notOffered = (model: string) =>
  t(
    `O servidor não oferece mais o modelo “${model}”. Escolha outro.`,
    `The server no longer offers the model “${model}”. Choose another one.`,
  );

/** The beginning of an error message, without credentials that it may repeat. */
async function beginningOf(body: Readable): Promise<string> {
  let text = "";
  try {
    for await (const chunk of body.setEncoding("utf8")) {
      text += chunk;
      if (text.length >= MAX_ERROR_CHARS) break;
    }
  } catch {
    // If the text can't be read, the status is enough.
  }
  return redactSecrets(text.slice(0, MAX_ERROR_CHARS)).replace(
    /\bbearer\s+[\w.~+/=-]+/gi,
    "Bearer [redacted]",
  );
}

/** An error for the model's failure. Its own message is not shown to the person, except that it takes no images. */
function modelFailure(told: unknown): GatewayError {
  const message = namesImageInput(failureText(told)) ? imagesUnsupported() : "";
  return new GatewayError({ kind: "model-failure", message });
}

function failureText(told: unknown): string {
  const record = asRecord(told);
  return record ? (asString(record.message) ?? failureText(record.error)) : str(told);
}
