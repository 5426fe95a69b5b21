import type { AttachmentReference } from "../../../shared/prompts/attachment-block.ts";
import type { AgentIntent } from "../../../shared/protocol/agent-events.ts";

/** An earlier session that the text being written names. */
export interface SessionReference {
  id: string;
  title: string;
}

/** What the person has written: "#title" in the text stands for a reference. */
export interface Writing {
  text: string;
  references: readonly SessionReference[];
  attachments: readonly AttachmentReference[];
  /** What the page wrote it for. It is the person's own text once they take it back. */
  intent?: AgentIntent;
}

/** A request as it was made: references stand in its text as links. */
export interface WrittenRequest {
  text: string;
  attachments?: readonly AttachmentReference[];
}

export const NOTHING_WRITTEN: Writing = { text: "", references: [], attachments: [] };

/** Whether there is anything to send. */
export const hasContent = ({ text, attachments }: Writing) => text.trim() !== "" || attachments.length > 0;

/** Several texts as one, with all that they name and bring. */
export function joinWritings(writings: readonly Writing[]): Writing {
  return {
    text: writings.flatMap(({ text }) => text || []).join("\n\n"),
    references: writings.flatMap(({ references }) => references),
    attachments: writings.flatMap(({ attachments }) => attachments),
  };
}
