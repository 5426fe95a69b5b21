import { llmClassifyClassify } from "../funcs/llmClassifyClassify.ts";
import { group } from "../lib/group.ts";

/** Assigns labels to texts. */
export class Classify extends group({
  classify: llmClassifyClassify,
}) {}
