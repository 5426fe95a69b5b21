import { attachmentBlock } from "../../../shared/prompts/attachment-block.ts";
import { withoutUnsafe } from "../../../shared/text/unsafe-text.ts";
import type { Host } from "../../host/bridge.ts";
import type { WrittenRequest } from "./writing.ts";

/** The request in the form for the agent. */
export async function promptOf(host: Host, folder: string, { text, attachments = [] }: WrittenRequest) {
  const { prompt, ...skill } = await expandSkill(host, folder, text);
  return { prompt: prompt + attachmentBlock([...attachments]), ...skill };
}

/**
 * Replaces "/name request" or "$name request" by the skill's prompt, and also "@id request", since several skills may
 * have one name. Text that names no skill stays as it is.
 */
async function expandSkill(
  host: Host,
  folder: string,
  text: string,
): Promise<{ prompt: string; skillToken?: string }> {
  const [, mark, called = ""] = /^([/$@])(\S[\s\S]*)$/.exec(text) ?? [];
  if (called === "") return { prompt: text };
  const { skills } = await host.request("skills/list", { cwd: folder }).catch(() => ({ skills: [] }));
  // A name may consist of several words, and may begin with another skill's name, so the longest match counts.
  const name = skills
    .flatMap((skill) => (mark === "@" ? skill.id : [skill.id, skill.name]))
    .filter((known) => beginsWith(called, known))
    .reduce((longest, known) => (known.length > longest.length ? known : longest), "");
  if (name === "") return { prompt: text };
  const { prompt, skillToken } = await host.request("skills/prompt", {
    cwd: folder,
    name,
    args: called.slice(name.length).trim(),
    // Copied text may contain invisible characters that the person could not remove.
    display: withoutUnsafe(text),
  });
  return { prompt, ...(skillToken && { skillToken }) };
}

const beginsWith = (text: string, name: string) =>
  text.slice(0, name.length).toLowerCase() === name.toLowerCase() &&
  /^(?:\s|$)/.test(text.slice(name.length));
