import {
  nameSessionReferences,
  sessionReferenceRanges,
} from "../../../shared/sessions/session-references.ts";
import type { SessionReference, Writing, WrittenRequest } from "./writing.ts";

type WrittenText = Pick<Writing, "text" | "references">;

/** The prompt for the agent: each "#title" of an earlier session becomes a link to it. */
export function writeReferences({ text, references }: WrittenText): string {
  // Longest first, since a title may begin with another one.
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

/** Splits a prompt into texts and links to earlier sessions. */
export function splitReferences(prompt: string): (string | SessionReference)[] {
  const pieces: (string | SessionReference)[] = [];
  let end = 0;
  for (const range of sessionReferenceRanges(prompt)) {
    pieces.push(prompt.slice(end, range.start), { id: range.sessionId, title: range.title });
    end = range.end;
  }
  return [...pieces, prompt.slice(end)].filter((piece) => piece !== "");
}

/** The console's content as a request. */
export function requestOf(writing: Writing) {
  const attachments = [...writing.attachments];
  return { text: writeReferences(writing), ...(attachments.length > 0 && { attachments }) };
}

/** A request as content for the console. */
export function writingOf({ text, attachments = [], mode }: WrittenRequest): Writing {
  return { ...readReferences(text), attachments, ...(mode && { mode }) };
}

/** The prompt with the titles of sessions in place of the links. */
export function readReferences(prompt: string): WrittenText {
  return {
    text: nameSessionReferences(prompt),
    references: splitReferences(prompt).filter((piece) => typeof piece !== "string"),
  };
}
