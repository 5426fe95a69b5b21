/*
 * Turns the arguments of an ask_user_question call into a request that can be shown as a card, and
 * the person's answers into the tool's result. On the way in, questionFromTool reads each question
 * strictly through readQuestion and readOption, then has normalizeQuestionRequest check the
 * assembled request. On the way out, questionToolResult checks the request again and pairs answers
 * with questions by position. A failed check throws one of two fixed errors, which do not say
 * which rule was broken.
 */
import {
  INTERACTION_LIMITS,
  normalizeQuestionRequest,
  type Question,
  type QuestionAnswers,
  type QuestionRequest,
} from "../../shared/interactions/interaction-requests.ts";
import { asArray, asRecord, type JsonRecord } from "../../shared/text/json-values.ts";
import { boundedUtf8Size } from "../../shared/text/utf8-size.ts";
import { hasOnlyKeys } from "./arguments.ts";
import type { HostToolDefinition } from "./host-tool-definition.ts";
import { listSchema, objectSchema, textSchema } from "./tool-schema.ts";

/**
 * Counted in code points and not in bytes, so an emoji made of one code point counts as one
 * character.
 */
const MAX_HEADER_CHARACTERS = 30;
/**
 * The schema's counterpart to the trim check in text: at least one character that is not white
 * space.
 */
const notBlank = { pattern: "\\S" };

export const ASK_USER_QUESTION_HOST_TOOL: HostToolDefinition = {
  name: "ask_user_question",
  label: "Ask user question",
  loadMode: "full",
  description: [
    "Ask the user when a preference or unresolved ambiguity materially affects the task. Avoid unnecessary questions when the answer is already available or a reasonable default lets you proceed.",
    "Batch related questions in one call. Each question may offer single-choice or multiple-choice options with descriptions. Free-text answers are always available, including when options are omitted.",
    "This tool waits for an explicit answer or rejection. Do not assume an answer while waiting. The result contains every question and its complete list of answers in the original question order.",
  ].join("\n\n"),
  parameters: objectSchema(
    {
      questions: listSchema(
        objectSchema(
          {
            question: textSchema(1, INTERACTION_LIMITS.questionBytes, notBlank),
            header: textSchema(0, MAX_HEADER_CHARACTERS),
            options: {
              type: "array",
              items: objectSchema(
                {
                  label: textSchema(1, INTERACTION_LIMITS.optionLabelBytes, notBlank),
                  description: textSchema(0, INTERACTION_LIMITS.optionDescriptionBytes),
                },
                ["label"],
              ),
              maxItems: INTERACTION_LIMITS.optionsPerQuestion,
              default: [],
            },
            multiple: { type: "boolean", default: false },
          },
          ["question"],
        ),
        1,
        INTERACTION_LIMITS.questionCount,
      ),
    },
    ["questions"],
  ),
};

/** The card for a call. Throws when the arguments don't match the tool's schema. */
export function questionFromTool(
  rawArgs: unknown,
  { id, sessionID, toolCallId }: { id: string; sessionID: string; toolCallId?: string },
): QuestionRequest {
  // A missing or unusable list becomes an empty one, which the normalizer then refuses.
  const questions = asArray(strictRecord(rawArgs, ["questions"]).questions) ?? [];
  const normalized = normalizeQuestionRequest({
    id,
    sessionID,
    questions: questions.map(readQuestion),
    ...(toolCallId === undefined ? {} : { tool: { messageID: "", callID: toolCallId } }),
  });
  if (!normalized.ok) throw invalidArguments();
  return normalized.value;
}

interface QuestionToolResult {
  answers: { question: string; answers: string[] }[];
}

/** The tool's result with the person's answers. Throws when they don't fit the questions. */
export function questionToolResult(request: QuestionRequest, answers: QuestionAnswers): QuestionToolResult {
  const { questions } = request;
  // Answers are matched by index, so a differing count would attach them to the wrong questions.
  if (!normalizeQuestionRequest(request).ok || answers.length !== questions.length) throw invalidAnswers();
  // One budget for the whole result. What a question or an answer takes is no longer there for
  // those after it.
  let room: number = INTERACTION_LIMITS.aggregateBytes;
  const take = (text: string, limit: number) => {
    // The smaller of the text's own limit and the remaining room applies; null means that the text
    // does not fit.
    const size = boundedUtf8Size(text, Math.min(limit, room));
    if (size === null) throw invalidAnswers();
    room -= size;
  };
  return {
    answers: questions.map(({ question, multiple }, index) => {
      const given = answers[index] ?? [];
      // The limit does not depend on the options that were offered, and answers are not compared
      // with the labels, because free text is allowed.
      const most = multiple ? INTERACTION_LIMITS.optionsPerQuestion : 1;
      const isBlank = given.some((answer) => typeof answer !== "string" || answer.trim() === "");
      // A set drops repeats: ["b", "b"] leaves one entry for two answers and is refused.
      if (given.length === 0 || given.length > most || isBlank || new Set(given).size < given.length) {
        throw invalidAnswers();
      }
      // With the room itself as limit, a question is bounded here by the shared budget alone.
      take(question, room);
      for (const answer of given) take(answer, INTERACTION_LIMITS.questionBytes);
      return { question, answers: [...given] };
    }),
  };
}

function readQuestion(value: unknown): Question {
  const record = strictRecord(value, ["question", "header", "options", "multiple"]);
  const question = text(record.question, INTERACTION_LIMITS.questionBytes);
  const header =
    record.header === undefined
      ? headerOf(question)
      : text(record.header, INTERACTION_LIMITS.headerBytes, true);
  // Missing options mean none. A value that is no array leaves this undefined, which the next
  // check refuses.
  const options = record.options === undefined ? [] : asArray(record.options)?.map(readOption);
  const { multiple } = record;
  const isMultipleValid = multiple === undefined || typeof multiple === "boolean";
  if (!options || !isMultipleValid || [...header].length > MAX_HEADER_CHARACTERS) throw invalidArguments();
  // Labels are compared exactly, so "A" and "a" may stand side by side while two "A" may not.
  if (new Set(options.map(({ label }) => label)).size < options.length) throw invalidArguments();
  // A multiple of false is left out, the same as when it was not given. custom is set for every
  // question, since free text is always possible.
  return { question, header, options, ...(multiple ? { multiple } : {}), custom: true };
}

function readOption(value: unknown): Question["options"][number] {
  // The default covers a missing description; null is refused by text.
  const { label, description = "" } = strictRecord(value, ["label", "description"]);
  return {
    label: text(label, INTERACTION_LIMITS.optionLabelBytes),
    description: text(description, INTERACTION_LIMITS.optionDescriptionBytes, true),
  };
}

/**
 * Puts the question on one line and shortens it by code points. Of 46 characters, 29 are kept and
 * the ellipsis makes 30.
 */
function headerOf(question: string): string {
  const characters = [...question.trim().replace(/\s+/g, " ")];
  if (characters.length <= MAX_HEADER_CHARACTERS) return characters.join("");
  return `${characters.slice(0, MAX_HEADER_CHARACTERS - 1).join("")}…`;
}

/**
 * An unknown key is an error and not ignored, so a misspelled "multiple" cannot quietly become a
 * single choice.
 */
function strictRecord(value: unknown, keys: readonly string[]): JsonRecord {
  const record = asRecord(value);
  if (!record || !hasOnlyKeys(record, keys)) throw invalidArguments();
  return record;
}

/**
 * Checks the size in UTF-8 bytes and returns the text untrimmed, so the card shows it as the model
 * wrote it.
 */
function text(value: unknown, maximum: number, mayBeBlank = false): string {
  if (typeof value !== "string" || boundedUtf8Size(value, maximum) === null) throw invalidArguments();
  if (!mayBeBlank && value.trim() === "") throw invalidArguments();
  return value;
}

const invalidArguments = () => new Error("Invalid ask_user_question arguments.");
const invalidAnswers = () => new Error("Invalid ask_user_question answers.");
