/*
 * Translates between the application's neutral questions and answers and the chat-completions
 * form. A conversation goes out as a streamed request, whose events readEvent turns into text,
 * usage or failure. A question goes out unstreamed, and answerText reads its answer whole. Both
 * readers take the first choice alone.
 */
import { brand, productName } from "../../shared/brand/brand-record.ts";
import { asArray, asRecord, asString, type JsonRecord, str } from "../../shared/text/json-values.ts";
import { type AnswerPart, type Dialect, messagesOf, usageOf } from "./dialect.ts";

/** What OpenRouter understands. */
export const chatCompletionsDialect: Dialect = {
  path: "/chat/completions",
  headers: () => ({ "http-referer": new URL(brand().gateway.url).origin, "x-title": productName() }),
  conversation: ({ model, instructions, messages }) => ({
    model,
    messages: [
      ...(instructions === "" ? [] : [{ role: "system", content: instructions }]),
      ...messagesOf(
        messages,
        (text) => ({ type: "text", text }),
        (url) => ({ type: "image_url", image_url: { url } }),
      ),
    ],
    stream: true,
    stream_options: { include_usage: true },
  }),
  readEvent,
  question: ({ model, instructions, text }) => ({
    model,
    messages: [
      { role: "system", content: instructions },
      { role: "user", content: text },
    ],
  }),
  answerText: (answer) => str(asRecord(firstChoice(answer)?.message)?.content),
};

function readEvent(event: JsonRecord): AnswerPart {
  // The key alone decides: { error: null } is a failure too, and the last event to be read.
  if ("error" in event) return { failure: event.error, isLast: true };
  const counts = asRecord(event.usage);
  const usage = counts && usageOf(counts.prompt_tokens, counts.completion_tokens);
  const text = asString(asRecord(firstChoice(event)?.delta)?.content);
  // An event without choices can still bring the usage. Empty text is left out.
  return { ...(text && { text }), ...(usage && { usage }) };
}

const firstChoice = (answer: JsonRecord) => asRecord(asArray(answer.choices)?.[0]);
