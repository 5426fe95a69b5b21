/*
 * Describes the classification call, which posts a classification request and reads the result
 * from a 200 answer.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

/**
 * Text and labels belong inside ClassificationRequest; the outer object adds just the optional
 * X-On-Behalf-Of.
 */
export const ClassifyTextRequest = object({
  "X-On-Behalf-Of": optional(string),
  ClassificationRequest: components.ClassificationRequest,
});
export interface ClassifyTextRequest extends InputOf<typeof ClassifyTextRequest> {}

/** Assigns a text to one of the given labels. */
export const llmClassifyClassify = endpoint({
  id: "classifyText",
  at: "POST /api/v1/llm/classify",
  request: ClassifyTextRequest,
  answers: answer(200, components.ClassificationResponse),
});
