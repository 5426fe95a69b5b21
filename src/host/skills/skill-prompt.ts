import { existsSync } from "node:fs";
import { join, relative } from "node:path";
import { t } from "../../shared/language/ui-language.ts";
import { isElsewhere } from "../../shared/places/place.ts";
import { unwrapAttachmentPrompt } from "../../shared/prompts/attachment-block.ts";
import { calledSkill } from "../../shared/prompts/called-skill.ts";
import {
  encodeSkillPromptEnvelope,
  isSafeSkillDisplay,
  parseCanonicalEnvelope,
} from "../../shared/prompts/skill-envelope.ts";
import { withoutUnsafe } from "../../shared/text/unsafe-text.ts";
import { boundedUtf8Size } from "../../shared/text/utf8-size.ts";
import { canonicalPath } from "../files/path-containment.ts";
import type { DiscoveredSkill } from "./skill.ts";
import { availableSkills } from "./skill-list.ts";
import { skillEnvironment } from "./skill-places.ts";

const MAX_PROMPT_BYTES = 512 * 1024;

/** The prompt that tells the agent to use a skill. `display` is shown to the person instead. */
export async function skillPrompt(
  cwd: string,
  name: string,
  args: string,
  display?: string,
  environment = skillEnvironment(),
): Promise<string> {
  if (isTooLong(args)) {
    throw new Error(t("O pedido da habilidade é grande demais.", "The skill request is too large."));
  }
  const skill = resolveSkill(await availableSkills(cwd, environment), name);
  if (!skill) {
    throw new Error(t(`Habilidade "${name}" não encontrada.`, `Skill "${name}" was not found.`));
  }
  const { directory, ...known } = skill;
  const request = args.trim();
  const shown = display ?? `/${name.trim()}${request && ` ${request}`}`;
  if (!isSafeSkillDisplay(shown) || isTooLong(shown)) {
    throw new Error(
      t("A mensagem visível da habilidade é inválida.", "The visible skill message is invalid."),
    );
  }
  const prompt = encodeSkillPromptEnvelope({
    instructions: [
      t(
        "Use o manifesto da habilidade para atender ao pedido do usuário.",
        "Use the skill manifest to fulfill the user request.",
      ),
      t(
        "Quando metadata.directory estiver presente, leia os arquivos referenciados no SKILL.md e use scripts e recursos dessa pasta quando necessário.",
        "When metadata.directory is present, read files referenced by SKILL.md and use scripts and assets from that directory when needed.",
      ),
    ],
    metadata: {
      ...{ ...known, invocation: `@${skill.id}` },
      // An agent in the cloud can't read the skill's other files, and would look for them in vain.
      ...(directory && !isElsewhere(cwd) && { directory }),
    },
    manifest: skill.argumentTemplate ? applyArguments(skill.manifest, request) : skill.manifest,
    request:
      request || t("Execute a habilidade e explique o resultado.", "Run the skill and explain the result."),
    display: shown,
  });
  if (!isTooLong(prompt)) return prompt;
  throw new Error(
    t("A habilidade expandida é grande demais para ser enviada.", "The expanded skill is too large to send."),
  );
}

/** The same for a request that the person wrote: text that calls no skill by its name stays as it is. */
export async function withCalledSkill(cwd: string, prompt: string): Promise<string> {
  const text = prompt.trim();
  const called = await calledSkill(text, () => availableSkills(cwd));
  return called ? skillPrompt(cwd, called.name, called.args, withoutUnsafe(text)) : prompt;
}

/**
 * The same prompt for a new working copy of the project: the project's own skill is used from the copy, since its
 * scripts may change what lies around them. A skill that git does not keep stays where it is.
 */
export function withSkillOfCopy(prompt: string, project: string, copy: string): string {
  const { request } = unwrapAttachmentPrompt(prompt);
  const envelope = parseCanonicalEnvelope(request);
  const { scope, directory } = envelope?.metadata ?? {};
  if (!envelope || scope !== "project" || !directory) return prompt;
  const inCopy = join(copy, relative(canonicalPath(project), directory));
  if (!existsSync(inCopy)) return prompt;
  const metadata = { ...envelope.metadata, directory: inCopy };
  return encodeSkillPromptEnvelope({ ...envelope, metadata }) + prompt.slice(request.length);
}

const isTooLong = (text: string) => boundedUtf8Size(text, MAX_PROMPT_BYTES) === null;

/** Finds a skill by its id, with or without "@", or by its name. Throws when several match. */
function resolveSkill(skills: readonly DiscoveredSkill[], requested: string): DiscoveredSkill | undefined {
  const wanted = requested.trim();
  const qualified = wanted.replace(/^@/, "");
  const [identified, ...twins] = skills.filter(({ id }) => id === qualified);
  if (twins.length > 0) {
    throw new Error(
      t(
        `Identificador de habilidade ambíguo: "${qualified}".`,
        `Ambiguous skill identifier: "${qualified}".`,
      ),
    );
  }
  if (identified || wanted.startsWith("@")) return identified;
  const [named, ...others] = skills.filter(({ name }) => name.toLowerCase() === wanted.toLowerCase());
  if (!named || others.length === 0) return named;
  const invocations = [named, ...others].map(({ id }) => `@${id}`).join(", ");
  throw new Error(
    t(
      `Habilidade "${requested}" é ambígua. Use uma destas invocações: ${invocations}.`,
      `Skill "${requested}" is ambiguous. Use one of these invocations: ${invocations}.`,
    ),
  );
}

/**
 * Replaces "$ARGUMENTS" by the whole request, and "$1" to "$9" by its words. Both at once, since the request itself may
 * contain a "$5".
 */
function applyArguments(body: string, request: string): string {
  const words = request.split(/\s+/);
  return body.replace(/\$(?:ARGUMENTS(?![A-Za-z0-9_])|([1-9])(?!\d))/g, (_, digit?: string) =>
    digit === undefined ? request : (words[Number(digit) - 1] ?? ""),
  );
}
