import { attachmentBlock } from "../../../shared/prompts/attachment-block.ts";
import type { Host } from "../../host/bridge.ts";
import type { WrittenRequest } from "./writing.ts";

/** A request as the agent gets it. */
export async function promptOf(host: Host, folder: string, { text, attachments = [] }: WrittenRequest) {
  const { prompt, ...skill } = await expandSkill(host, folder, text);
  return { prompt: prompt + attachmentBlock([...attachments]), ...skill };
}

/**
 * "/name request" becomes the skill's own prompt, and so does "@id request", since several may have one name. What names
 * no skill is just text.
 */
async function expandSkill(
  host: Host,
  folder: string,
  text: string,
): Promise<{ prompt: string; skillToken?: string }> {
  const [, mark, name = "", args = ""] = /^([/@])([A-Za-z0-9]\S*)(?:\s+([\s\S]*))?$/.exec(text) ?? [];
  if (name === "" || folder === "") return { prompt: text };
  const { skills } = await host.request("skills/list", { cwd: folder }).catch(() => ({ skills: [] }));
  const isSkill = skills.some(
    (skill) => skill.id === name || (mark === "/" && skill.name.toLowerCase() === name.toLowerCase()),
  );
  if (!isSkill) return { prompt: text };
  const { prompt, skillToken } = await host.request("skills/prompt", {
    cwd: folder,
    name,
    args,
    display: text,
  });
  return { prompt, ...(skillToken && { skillToken }) };
}
