import { attachmentBlock } from "../../../shared/prompts/attachment-block.ts";
import { withoutUnsafe } from "../../../shared/text/unsafe-text.ts";
import type { Host } from "../../host/bridge.ts";
import type { WrittenRequest } from "./writing.ts";

/** A request as the agent gets it. */
export async function promptOf(host: Host, folder: string, { text, attachments = [] }: WrittenRequest) {
  const { prompt, ...skill } = await expandSkill(host, folder, text);
  return { prompt: prompt + attachmentBlock([...attachments]), ...skill };
}

/**
 * "/name request" or "$name request" becomes the skill's own prompt, and so does "@id request", since several may have
 * one name. What names no skill is just text.
 */
async function expandSkill(
  host: Host,
  folder: string,
  text: string,
): Promise<{ prompt: string; skillToken?: string }> {
  const [, mark, called = ""] = /^([/$@])(\S[\s\S]*)$/.exec(text) ?? [];
  if (called === "") return { prompt: text };
  const { skills } = await host.request("skills/list", { cwd: folder }).catch(() => ({ skills: [] }));
  // A name may have several words, and one may begin with another.
  const name = skills
    .flatMap((skill) => (mark === "@" ? skill.id : [skill.id, skill.name]))
    .filter((known) => beginsWith(called, known))
    .reduce((longest, known) => (known.length > longest.length ? known : longest), "");
  if (name === "") return { prompt: text };
  const { prompt, skillToken } = await host.request("skills/prompt", {
    cwd: folder,
    name,
    args: called.slice(name.length).trim(),
    // What was copied from elsewhere may hold marks that nobody sees, and that nobody could take out.
    display: withoutUnsafe(text),
  });
  return { prompt, ...(skillToken && { skillToken }) };
}

const beginsWith = (text: string, name: string) =>
  text.slice(0, name.length).toLowerCase() === name.toLowerCase() &&
  /^(?:\s|$)/.test(text.slice(name.length));
