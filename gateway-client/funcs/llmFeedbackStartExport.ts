import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import * as components from "../models/components/index.ts";

/** Starts the export of everybody's feedback to files. */
export const llmFeedbackStartExport = endpoint({
  id: "startExportFeedback",
  at: "POST /api/v1/llm/feedback/export",
  answers: answer(202, components.StartExportFeedbackResponse),
});
