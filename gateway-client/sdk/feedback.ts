import { llmFeedbackBatchGetCompletionFeedback } from "../funcs/llmFeedbackBatchGetCompletionFeedback.ts";
import { llmFeedbackBatchGetResponseFeedback } from "../funcs/llmFeedbackBatchGetResponseFeedback.ts";
import { llmFeedbackCreateCompletionFeedback } from "../funcs/llmFeedbackCreateCompletionFeedback.ts";
import { llmFeedbackCreateResponseFeedback } from "../funcs/llmFeedbackCreateResponseFeedback.ts";
import { llmFeedbackExportCompletionFeedback } from "../funcs/llmFeedbackExportCompletionFeedback.ts";
import { llmFeedbackExportResponseFeedback } from "../funcs/llmFeedbackExportResponseFeedback.ts";
import { llmFeedbackGetCompletionFeedback } from "../funcs/llmFeedbackGetCompletionFeedback.ts";
import { llmFeedbackGetExportStatus } from "../funcs/llmFeedbackGetExportStatus.ts";
import { llmFeedbackGetResponseFeedback } from "../funcs/llmFeedbackGetResponseFeedback.ts";
import { llmFeedbackListCompletionFeedback } from "../funcs/llmFeedbackListCompletionFeedback.ts";
import { llmFeedbackListResponseFeedback } from "../funcs/llmFeedbackListResponseFeedback.ts";
import { llmFeedbackStartExport } from "../funcs/llmFeedbackStartExport.ts";
import { llmFeedbackUpdateCompletionFeedback } from "../funcs/llmFeedbackUpdateCompletionFeedback.ts";
import { llmFeedbackUpdateResponseFeedback } from "../funcs/llmFeedbackUpdateResponseFeedback.ts";
import { group } from "../lib/group.ts";

/** What people think of answers. */
export class Feedback extends group({
  getExportStatus: llmFeedbackGetExportStatus,
  startExport: llmFeedbackStartExport,
  createCompletionFeedback: llmFeedbackCreateCompletionFeedback,
  createResponseFeedback: llmFeedbackCreateResponseFeedback,
  listCompletionFeedback: llmFeedbackListCompletionFeedback,
  getCompletionFeedback: llmFeedbackGetCompletionFeedback,
  updateCompletionFeedback: llmFeedbackUpdateCompletionFeedback,
  batchGetCompletionFeedback: llmFeedbackBatchGetCompletionFeedback,
  listResponseFeedback: llmFeedbackListResponseFeedback,
  getResponseFeedback: llmFeedbackGetResponseFeedback,
  updateResponseFeedback: llmFeedbackUpdateResponseFeedback,
  batchGetResponseFeedback: llmFeedbackBatchGetResponseFeedback,
  exportCompletionFeedback: llmFeedbackExportCompletionFeedback,
  exportResponseFeedback: llmFeedbackExportResponseFeedback,
}) {}
