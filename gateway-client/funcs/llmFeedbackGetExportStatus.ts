import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import * as components from "../models/components/index.ts";

/** How far the export of everybody's feedback is. */
export const llmFeedbackGetExportStatus = endpoint({
  id: "getExportStatus",
  at: "GET /api/v1/llm/feedback/export/status",
  answers: answer(200, components.GetExportStatusResponse),
});
