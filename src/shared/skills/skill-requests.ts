import type { SkillEnvelopeMetadata } from "../prompts/skill-envelope.ts";
import type { Method, Nothing } from "../protocol/method.ts";

/** A skill as it is listed for the person. */
export interface SkillListing extends Omit<SkillEnvelopeMetadata, "invocation" | "directory"> {
  description: string;
}

/** A skill from a catalogue that can be switched on and off, or one that the person added. */
export interface SkillCatalogItem {
  /** The gateway's id for a skill of the account. */
  id?: string;
  name: string;
  description: string;
  source: "preconfigured" | "custom" | "local";
  enabled: boolean;
  /** Whether it can be switched on here. */
  installable: boolean;
}

interface Named {
  name: string;
}

export interface SkillMethods {
  /** With a folder, includes the skills of its project. */
  "skills/list": Method<{ cwd?: string }, { skills: SkillListing[] }>;
  "skills/prompt": Method<
    { cwd: string; name: string; args: string; display: string },
    { prompt: string; skillToken?: string }
  >;
  "app/skills/catalog": Method<undefined, { skills: SkillCatalogItem[] }>;
  "app/skills/enable": Method<Named & { id?: string; source: "preconfigured" | "custom" }, Nothing>;
  /** Moves the skill's folder to the trash. */
  "app/skills/disable": Method<Named, Nothing>;
  "app/skills/documents": Method<
    { kinds: string[]; cwd?: string },
    { skills: { name: string; directory: string | null }[] }
  >;
  "app/skills/openFolder": Method<Named, Nothing>;
  "app/skills/openPlatform": Method<undefined, Nothing>;
}
