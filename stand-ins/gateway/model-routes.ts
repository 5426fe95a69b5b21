/*
 * Answers model requests in two protocols from a single practice model. For either one the body is
 * translated into a common request, the practice turn is computed in full, and the result is put
 * into the protocol's form. Only then is it returned whole or split into stream pieces, so both
 * ways carry the same content and count the same usage.
 */
import { asRecord, type JsonRecord, str } from "../../src/shared/text/json-values.ts";
import type { UsageBook } from "./account/usage.ts";
import { completionEvents, completionOf, readCompletionsRequest } from "./answers/completions.ts";
import { readResponsesRequest, responseEvents, responseOf } from "./answers/responses.ts";
import { EXAMPLE_PAGE } from "./practice/example-page.ts";
import { practiceTurn } from "./practice/practice-model.ts";
import { type Answer, type Exchange, jsonBody, type Routes, type StreamPiece } from "./route.ts";

/**
 * This runs while the module loads, before the function below is reached; that works because
 * function declarations are hoisted.
 */
const MODELS = [
  model("practice", "llm", { thoughtLevels: ["low", "medium", "high"], supportsImages: true }),
  model("practice-text", "llm", { thoughtLevels: [], supportsImages: false }),
  model("practice-embedding", "embeddings"),
];

/**
 * The further members come last, so they can add to the defaults or replace them.
 */
function model(id: string, type: string, further: object = {}) {
  return {
    id,
    object: "model",
    created: 0,
    owned_by: "practice",
    model_type: type,
    input_modalities: ["text"],
    output_modalities: ["text"],
    parameter_count: null,
    active_parameter_count: null,
    release_date: null,
    capabilities: { supports_temperature: false, supports_top_p: false },
    ...further,
  };
}

/** The model list and the practice model's answers, in both protocols. Any model name is accepted. */
export function modelRoutes(base: string, usage: UsageBook): Routes {
  return {
    [`GET ${base}/models`]: {
      credential: "account",
      answer: () => ({ json: { object: "list", data: MODELS } }),
    },
    [`POST ${base}/responses`]: { credential: "account", answer: (exchange) => respond(exchange, usage) },
    [`POST ${base}/chat/completions`]: {
      credential: "account",
      answer: (exchange) => complete(exchange, usage),
    },
    "GET /example": { credential: "none", answer: () => ({ html: EXAMPLE_PAGE }) },
  };
}

function respond(exchange: Exchange, usage: UsageBook): Answer {
  const body = jsonBody(exchange);
  const response = responseOf(
    practiceTurn({ ...readResponsesRequest(body), origin: originOf(exchange) }),
    body,
  );
  const counts = response.usage as { input_tokens: number; output_tokens: number };
  // Noted before the first piece is sent, so a stream that the client abandons still counts in
  // full.
  usage.note(str(body.model), counts.input_tokens, counts.output_tokens);
  // Only the value true starts a stream; a missing member gives one JSON answer.
  if (body.stream !== true) return { json: response };
  return { events: named(responseEvents(response)) };
}

/**
 * Works like respond, but this protocol names its token counts differently.
 */
function complete(exchange: Exchange, usage: UsageBook): Answer {
  const body = jsonBody(exchange);
  const completion = completionOf(
    practiceTurn({ ...readCompletionsRequest(body), origin: originOf(exchange) }),
    body,
  );
  const counts = asRecord(completion.usage) as { prompt_tokens: number; completion_tokens: number };
  usage.note(str(body.model), counts.prompt_tokens, counts.completion_tokens);
  if (body.stream !== true) return { json: completion };
  return { events: unnamed(completionEvents(completion, body)) };
}

/**
 * Uses the host that the client itself used, so links in an answer are reachable for it. The
 * gateway has checked the header by then.
 */
const originOf = ({ headers }: Exchange) => `http://${headers.host}`;

/**
 * Each event's type is repeated on its own line. Types that end in ".delta" are marked, and the
 * gateway slows just those to its pace.
 */
function* named(events: Iterable<JsonRecord>): Generator<StreamPiece> {
  for (const event of events) {
    const type = str(event.type);
    yield { text: `event: ${type}\ndata: ${JSON.stringify(event)}\n\n`, delta: type.endsWith(".delta") };
  }
}

function* unnamed(events: Iterable<JsonRecord>): Generator<StreamPiece> {
  for (const event of events) yield { text: `data: ${JSON.stringify(event)}\n\n`, delta: true };
  // Clients of this protocol take this text, which isn't JSON, as the end of the stream.
  yield { text: "data: [DONE]\n\n", delta: false };
}
