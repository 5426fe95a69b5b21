import type { AttachmentReference } from "../../../shared/prompts/attachment-block.ts";
import type { AgentIntent } from "../../../shared/protocol/agent-events.ts";
import type { AgentMode } from "../../../shared/timeline/timeline-item.ts";

/** An earlier session that is named in the text. */
export interface SessionReference {
  id: string;
  title: string;
}

/** Unsent content of the person: "#title" in the text stands for a reference. */
export interface Writing {
  text: string;
  references: readonly SessionReference[];
  attachments: readonly AttachmentReference[];
  /** Why the page has written this text. Removed when the person takes it back into the console. */
  intent?: AgentIntent;
  /** The mode in which it was sent. It keeps that while it waits; a request for a plan does also in the console. */
  mode?: AgentMode;
  /** When the page sent it into a running turn, as long as the host has not answered. */
  sentAt?: number;
}

/** A sent request, in which references are links. */
export interface WrittenRequest {
  text: string;
  attachments?: readonly AttachmentReference[];
  mode?: AgentMode;
}

export const NOTHING_WRITTEN: Writing = { text: "", references: [], attachments: [] };

/** Whether there is anything to send. */
export const hasContent = ({ text, attachments }: Writing) => text.trim() !== "" || attachments.length > 0;

/** Joins several texts, with all their references and files. If one of them is to be planned, the whole is. */
export function joinWritings(writings: readonly Writing[]): Writing {
  return {
    text: writings.flatMap(({ text }) => text || []).join("\n\n"),
    references: writings.flatMap(({ references }) => references),
    attachments: writings.flatMap(({ attachments }) => attachments),
    ...(writings.some(({ mode }) => mode === "plan") && { mode: "plan" }),
  };
}

/** Whether a text and its files are in another one, where it may have been added to. */
export function isWithin(whole: Writing, { text, attachments }: Writing): boolean {
  const [, ...rests] = `\n\n${whole.text.trim()}`.split(`\n\n${text.trim()}`);
  // A text that begins with "Yesterday" does not have the text "Yes" in it.
  const isWritten = text.trim() === "" || rests.some((rest) => !/^[\p{L}\p{N}]/u.test(rest));
  return isWritten && attachments.every(({ path }) => whole.attachments.some((file) => file.path === path));
}
