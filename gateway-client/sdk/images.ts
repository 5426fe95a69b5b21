import { llmImagesCreate } from "../funcs/llmImagesCreate.ts";
import { group } from "../lib/group.ts";

/** Drawn images. */
export class Images extends group({
  create: llmImagesCreate,
}) {}
