import { unwrapAttachmentPrompt } from "../../../../../shared/prompts/attachment-block.ts";
import type { SubagentRun } from "../../../../../shared/subagents/subagent-run.ts";
import { requestName } from "../../../../store/conversation/attachments.ts";

/** The text given to a subagent, without what the host adds for a request with files. */
export function assignmentText({ assignment }: Pick<SubagentRun, "assignment">): string {
  const { request, attachments } = unwrapAttachmentPrompt(assignment.split("\n\nThis is the ")[0] ?? "");
  return requestName({ text: request, attachments });
}
