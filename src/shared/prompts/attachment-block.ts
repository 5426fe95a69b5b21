/** One file that a prompt refers to. */
export interface AttachmentReference {
  path: string;
  /** 0 when unknown or not an image. */
  width: number;
  height: number;
  name?: string;
}

/** Stands between a prompt and the list of its attachments. */
export const ATTACHMENT_PROMPT_SENTINEL = "\n\nVORQ_CODE_ATTACHMENTS_V1\n";

/** The end of a prompt that refers to these files; nothing when there are none. */
export function attachmentBlock(attachments: readonly AttachmentReference[]): string {
  if (attachments.length === 0) return "";
  return ATTACHMENT_PROMPT_SENTINEL + attachments.map(writeReference).join("\n");
}

/** Splits a stored prompt into what the person asked and the files it refers to. */
export function unwrapAttachmentPrompt(prompt: string): {
  request: string;
  attachments: AttachmentReference[];
} {
  const whole = { request: prompt, attachments: [] };
  // A prompt of nothing but attachments loses the blank line before them when it is trimmed.
  const text = prompt.startsWith(ATTACHMENT_PROMPT_SENTINEL.trimStart()) ? `\n\n${prompt}` : prompt;
  const blockStart = text.lastIndexOf(ATTACHMENT_PROMPT_SENTINEL);
  if (blockStart < 0) return whole;
  const attachments: AttachmentReference[] = [];
  for (const line of text.slice(blockStart + ATTACHMENT_PROMPT_SENTINEL.length).split("\n")) {
    if (!line.startsWith("- ")) continue;
    const reference = readReference(line);
    // A line that is none of ours: the prompt only quotes the sentinel.
    if (!reference) return whole;
    attachments.push(reference);
  }
  return attachments.length > 0 ? { request: text.slice(0, blockStart), attachments } : whole;
}

function writeReference({ path, width, height, name = "" }: AttachmentReference): string {
  const size = width > 0 && height > 0 ? ` (${width}x${height})` : "";
  // The name stands between quotes, on the same line.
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
