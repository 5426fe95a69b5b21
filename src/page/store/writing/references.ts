import {
  nameSessionReferences,
  sessionReferenceRanges,
} from "../../../shared/sessions/session-references.ts";
import type { SessionReference, Writing, WrittenRequest } from "./writing.ts";

type WrittenText = Pick<Writing, "text" | "references">;

/** The prompt as the agent gets it: every "#title" that stands for an earlier session becomes a link to it. */
export function writeReferences({ text, references }: WrittenText): string {
  // Longest first: a title can begin with another one.
  const byLength = references.toSorted((a, b) => b.title.length - a.title.length);
  let written = "";
  for (let index = 0; index < text.length; ) {
    const reference = byLength.find(({ title }) => text.startsWith(`#${title}`, index));
    written += reference ? link(reference) : text[index];
    index += reference ? reference.title.length + 1 : 1;
  }
  return written;
}

function link({ title, id }: SessionReference): string {
  const target = encodeURIComponent(id).replace(/[()]/g, (sign) => `%${sign.charCodeAt(0).toString(16)}`);
  return `[#${title.replace(/[\\\]]/g, "\\$&")}](#session:${target})`;
}

/** A prompt in pieces: text, and links to earlier sessions. */
export function splitReferences(prompt: string): (string | SessionReference)[] {
  const pieces: (string | SessionReference)[] = [];
  let end = 0;
  for (const range of sessionReferenceRanges(prompt)) {
    pieces.push(prompt.slice(end, range.start), { id: range.sessionId, title: range.title });
    end = range.end;
  }
  return [...pieces, prompt.slice(end)].filter((piece) => piece !== "");
}

/** What was written in the console, as a request. */
export function requestOf(writing: Writing) {
  const attachments = [...writing.attachments];
  return { text: writeReferences(writing), ...(attachments.length > 0 && { attachments }) };
}

/** A request as it was written in the console. */
export function writingOf({ text, attachments = [] }: WrittenRequest): Writing {
  return { ...readReferences(text), attachments };
}

/** The prompt as one reads it, with the names of the sessions in it. */
export function readReferences(prompt: string): WrittenText {
  return {
    text: nameSessionReferences(prompt),
    references: splitReferences(prompt).filter((piece) => typeof piece !== "string"),
  };
}
