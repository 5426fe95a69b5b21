import { asArray, asRecord, asString, type JsonRecord, str } from "../../../shared/text/json-values.ts";
import { type AnswerPart, type ConversationDialect, messagesOf, usageOf } from "./dialect.ts";

/** The form of request that most other services accept. */
export const chatCompletions: ConversationDialect = {
  path: "/chat/completions",
  question: ({ model, instructions, text, bounds }) => ({
    model,
    messages: [
      { role: "system", content: instructions },
      { role: "user", content: text },
    ],
    ...(bounds && {
      tool_choice: "none",
      ...(bounds.thoughtLevel && { reasoning_effort: bounds.thoughtLevel }),
      stream: false,
      tools: [],
      max_tokens: bounds.maxTokens,
    }),
  }),
  answerTexts: (answer) => [withoutThoughts(str(asRecord(firstChoice(answer)?.message)?.content))],
  wasCut: (answer) => firstChoice(answer)?.finish_reason === "length",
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
};

function readEvent(event: JsonRecord): AnswerPart {
  if ("error" in event) return { failure: event.error, isLast: true };
  const counts = asRecord(event.usage);
  const usage = counts && usageOf(counts.prompt_tokens, counts.completion_tokens);
  const text = asString(asRecord(firstChoice(event)?.delta)?.content);
  return { ...(text && { text }), ...(usage && { usage }) };
}

/** Some servers leave the model's thoughts at the beginning of its text, a few of them without the first mark. */
const withoutThoughts = (text: string) =>
  text.replace(/^\s*<think>[\s\S]*?(?:<\/think>\s*|$)|^(?:(?!<think>)[\s\S])*?\n<\/think>\s*/, "");

const firstChoice = (answer: JsonRecord) => asRecord(asArray(answer.choices)?.[0]);
