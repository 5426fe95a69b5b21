import { asArray, asRecord, type JsonRecord, str } from "../../../shared/text/json-values.ts";
import { type AnswerPart, type ConversationDialect, messagesOf, usageOf } from "./dialect.ts";
import { textsOf } from "./text-blocks.ts";

/** The gateway's own format. */
export const responses: ConversationDialect = {
  path: "/responses",
  question({ model, instructions, text, bounds }) {
    if (!bounds) return { model, instructions, input: text };
    const { maxTokens, thoughtLevel } = bounds;
    return {
      model,
      instructions,
      input: [{ role: "user", content: text }],
      stream: false,
      store: false,
      tools: [],
      tool_choice: "none",
      ...(thoughtLevel && { reasoning: { effort: thoughtLevel } }),
      max_output_tokens: maxTokens,
    };
  },
  answerTexts({ status, output, output_text: text }) {
    if (status === "failed" || status === "cancelled") return [];
    const messages = (asArray(output) ?? []).map(asRecord).filter((item) => item?.type === "message");
    const texts = messages.flatMap((message) => textsOf(message?.content, "output_text"));
    return texts.length > 0 ? texts : [text].flat().map(str);
  },
  wasCut: ({ status }) => status === "incomplete",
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
      return { failure: asRecord(event.response)?.error ?? null, isLast: true };
    case "error":
      return { failure: event, isLast: true };
    default:
      return {};
  }
}
