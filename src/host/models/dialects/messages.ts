import type { Dialect } from "./dialect.ts";
import { textsOf } from "./text-blocks.ts";

const DEFAULT_MAX_TOKENS = 16_384;

/** Services with a "messages" interface, which requires a limit for the answer. */
export const messages: Dialect = {
  path: "/v1/messages",
  question: ({ model, instructions, text, bounds }) => ({
    model,
    messages: [{ role: "user", content: text }],
    system: instructions,
    stream: false,
    tools: [],
    max_tokens: bounds?.maxTokens ?? DEFAULT_MAX_TOKENS,
  }),
  answerTexts: ({ content }) => textsOf(content, "text"),
  wasCut: ({ stop_reason: reason }) => reason === "max_tokens",
};
