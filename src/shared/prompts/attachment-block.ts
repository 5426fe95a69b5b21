/** One file that a prompt refers to. */
export interface AttachmentReference {
  path: string;
  /** 0 when unknown or not an image. */
  width: number;
  height: number;
  name?: string;
}

/** The mark between a prompt and the list of its attachments. */
export const ATTACHMENT_PROMPT_SENTINEL = "\n\nVORQ_CODE_ATTACHMENTS_V1\n";

/** The list of files to be added to a prompt; "" when there are none. */
export function attachmentBlock(attachments: readonly AttachmentReference[]): string {
  if (attachments.length === 0) return "";
  return ATTACHMENT_PROMPT_SENTINEL + attachments.map(writeReference).join("\n");
}

/** Splits a stored prompt into the person's text and the attached files. */
export function unwrapAttachmentPrompt(prompt: string): {
  request: string;
  attachments: AttachmentReference[];
} {
  const whole = { request: prompt, attachments: [] };
  // In a trimmed prompt that consists only of attachments, the empty line before them is missing.
  const text = prompt.startsWith(ATTACHMENT_PROMPT_SENTINEL.trimStart()) ? `\n\n${prompt}` : prompt;
  const blockStart = text.lastIndexOf(ATTACHMENT_PROMPT_SENTINEL);
  if (blockStart < 0) return whole;
  const attachments: AttachmentReference[] = [];
  for (const line of text.slice(blockStart + ATTACHMENT_PROMPT_SENTINEL.length).split("\n")) {
    if (!line.startsWith("- ")) continue;
    const reference = readReference(line);
    // The line has another form, so the prompt only quotes the mark.
    if (!reference) return whole;
    attachments.push(reference);
  }
  return attachments.length > 0 ? { request: text.slice(0, blockStart), attachments } : whole;
}

function writeReference({ path, width, height, name = "" }: AttachmentReference): string {
  const size = width > 0 && height > 0 ? ` (${width}x${height})` : "";
  // The name has to fit between quotes on one line.
  const shownName = name.replace(/"/g, "'").replace(/\s+/g, " ").trim();
  return `- ${path}${size}${shownName && ` "${shownName}"`}`;
}

/** `- path`, then perhaps ` (640x480)`, then perhaps ` "name"`. */
function readReference(line: string): AttachmentReference | null {
  const match = /^- (.+?)(?: \((\d+)x(\d+)\))?(?: "([^"]*)")?$/s.exec(line);
  if (!match?.[1]) return null;
  const [, path, width, height, name] = match;
  return { path, width: Number(width ?? 0), height: Number(height ?? 0), ...(name ? { name } : {}) };
}
