import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

export const CreateImageRequest = object({
  "X-On-Behalf-Of": optional(string),
  ImageGenerationRequest: components.ImageGenerationRequest,
});
export interface CreateImageRequest extends InputOf<typeof CreateImageRequest> {}

/** Draws images from a text. */
export const llmImagesCreate = endpoint({
  id: "createImage",
  at: "POST /api/v1/llm/images/generations",
  request: CreateImageRequest,
  answers: answer(200, components.ImageGenerationResponse),
});
