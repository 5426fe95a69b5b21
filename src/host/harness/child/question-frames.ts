import {
  INTERACTION_LIMITS,
  normalizeQuestionRequest,
  type QuestionAnswers,
  type QuestionRequest,
} from "../../../shared/interactions/interaction-requests.ts";
import { t } from "../../../shared/language/ui-language.ts";
import { cutText } from "../../../shared/text/cut-text.ts";
import { asArray, asString, type JsonRecord } from "../../../shared/text/json-values.ts";
import { boundedUtf8Size } from "../../../shared/text/utf8-size.ts";

const MAX_HEADER = 30;
const ASK_METHODS = ["select", "confirm", "input"] as const;
export type AskMethod = (typeof ASK_METHODS)[number];

/** The kind of question, or null when the frame is not a question. */
export function askMethod(frame: JsonRecord): AskMethod | null {
  return ASK_METHODS.find((method) => method === frame.method) ?? null;
}

/** A card for a question of the harness, or null when it can't be shown as one. */
export function questionFromRequest(
  frame: JsonRecord,
  method: AskMethod,
  sessionID: string,
): QuestionRequest | null {
  const title = asString(frame.title) ?? "";
  const question = QUESTIONS[method](frame, title);
  const texts = [title, question?.question ?? ""];
  if (!question || texts.some((text) => boundedUtf8Size(text, INTERACTION_LIMITS.questionBytes) === null)) {
    return null;
  }
  const card = normalizeQuestionRequest({ id: frame.id, sessionID, questions: [question] });
  return card.ok ? card.value : null;
}

/** The question on the card; null when it would be empty. */
const QUESTIONS: Record<AskMethod, (frame: JsonRecord, title: string) => CandidateQuestion | null> = {
  select(frame, title) {
    const options = (asArray(frame.options) ?? []).map((label) => ({ label, description: "" }));
    return options.length === 0 ? null : { question: title, header: header(title), options };
  },
  confirm(frame, title) {
    const message = asString(frame.message) ?? title;
    const options = [t("Sim", "Yes"), t("Não", "No")].map((label) => ({ label, description: "" }));
    return message === "" ? null : { question: message, header: header(title || message), options };
  },
  input(frame, title) {
    const question = title || asString(frame.placeholder) || "";
    return question === "" ? null : { question, header: header(title), options: [], custom: true };
  },
};

/** Not checked yet: the common rules for cards refuse what is too long, too much or no text. */
interface CandidateQuestion extends JsonRecord {
  question: string;
}

function header(text: string): string {
  const line = text.replace(/\s+/g, " ").trim();
  if (line === "") return t("Pergunta", "Question");
  return line.length <= MAX_HEADER ? line : `${cutText(line, MAX_HEADER - 1).trimEnd()}…`;
}

/** The frame with the person's answers for the harness. */
export function uiResponse(method: AskMethod, card: QuestionRequest, answers: QuestionAnswers): JsonRecord {
  const { id } = card;
  const picked = answers[0]?.[0] ?? "";
  if (method === "confirm") {
    // Compared with the card's own label, since the language may have changed since it was made.
    const yes = card.questions[0]?.options[0]?.label;
    return { type: "extension_ui_response", id, confirmed: picked === yes };
  }
  return picked === "" ? uiCancel(id) : { type: "extension_ui_response", id, value: picked };
}

export const uiCancel = (id: string): JsonRecord => ({ type: "extension_ui_response", id, cancelled: true });
