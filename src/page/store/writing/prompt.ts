import { attachmentBlock } from "../../../shared/prompts/attachment-block.ts";
import { calledSkill } from "../../../shared/prompts/called-skill.ts";
import { withoutUnsafe } from "../../../shared/text/unsafe-text.ts";
import type { Host } from "../../host/bridge.ts";
import type { WrittenRequest } from "./writing.ts";

/** The request in the form for the agent. */
export async function promptOf(host: Host, folder: string, { text, attachments = [] }: WrittenRequest) {
  const { prompt, ...skill } = await expandSkill(host, folder, text);
  return { prompt: prompt + attachmentBlock([...attachments]), ...skill };
}

/** Replaces a request that calls a skill by the skill's prompt. Text that names no skill stays as it is. */
async function expandSkill(
  host: Host,
  folder: string,
  text: string,
): Promise<{ prompt: string; skillToken?: string }> {
  const called = await calledSkill(text, async () => {
    const { skills } = await host.request("skills/list", { cwd: folder }).catch(() => ({ skills: [] }));
    return skills;
  });
  if (!called) return { prompt: text };
  const { prompt, skillToken } = await host.request("skills/prompt", {
    cwd: folder,
    ...called,
    // Copied text may contain invisible characters that the person could not remove.
    display: withoutUnsafe(text),
  });
  return { prompt, ...(skillToken && { skillToken }) };
}
