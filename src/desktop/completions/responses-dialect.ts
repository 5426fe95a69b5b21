/*
 * Translates between the application's neutral questions and answers and the responses form.
 * Conversations are streamed and read event by event with readEvent; a question is answered in one
 * record, which answerText searches for text. Nothing is kept between calls.
 */
import { asArray, asRecord, asString, type JsonRecord, str } from "../../shared/text/json-values.ts";
import { type AnswerPart, type Dialect, messagesOf, usageOf } from "./dialect.ts";

/** The gateway's own way of asking a model. */
export const responsesDialect: Dialect = {
  path: "/responses",
  headers: () => ({}),
  conversation: ({ model, instructions, messages }) => ({
    model,
    instructions,
    input: messagesOf(
      messages,
      (text) => ({ type: "input_text", text }),
      (image_url) => ({ type: "input_image", image_url }),
    ),
    stream: true,
  }),
  readEvent,
  question: ({ model, instructions, text }) => ({ model, instructions, input: text }),
  answerText({ output_text: text, output }) {
    // The text may be a string or a list of pieces. If neither yields any, it is gathered from the
    // messages in output.
    const whole = Array.isArray(text) ? text.filter((part) => typeof part === "string").join("") : str(text);
    return whole || (asArray(output) ?? []).flatMap(messageTexts).join("");
  },
};

function readEvent(event: JsonRecord): AnswerPart {
  switch (event.type) {
    case "response.output_text.delta":
      return { text: str(event.delta) };
    case "response.completed": {
      const usage = asRecord(asRecord(event.response)?.usage);
      const counts = usageOf(usage?.input_tokens, usage?.output_tokens);
      return { ...(counts && { usage: counts }), isLast: true };
    }
    case "response.failed":
      // The failure key is set even when no error is given, so that a caller who tests for the key
      // still sees the failure.
      return { failure: asRecord(event.response)?.error ?? null, isLast: true };
    case "error":
      // Here the event itself is the error, so it is passed on whole.
      return { failure: event, isLast: true };
    default:
      return {};
  }
}

function messageTexts(item: unknown): string[] {
  const message = asRecord(item);
  if (message?.type !== "message") return [];
  // Parts of other types, and those whose text is no string, add nothing.
  return (asArray(message.content) ?? []).flatMap((value) => {
    const part = asRecord(value);
    return part?.type === "output_text" ? (asString(part.text) ?? []) : [];
  });
}
