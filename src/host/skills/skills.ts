/*
 * Offers two requests to the bridge: one lists the skills for a folder, the other builds the
 * prompt for a named skill and returns it with a token from `provenance`, if one is issued.
 */
import type { Requests } from "../../shared/protocol/requests.ts";
import { required } from "../../shared/protocol/required-param.ts";
import { asString, type JsonRecord, str } from "../../shared/text/json-values.ts";
import type { BridgeServices } from "../bridge/bridge-services.ts";
import type { Subsystem } from "../bridge/subsystem.ts";
import { listSkills } from "./skill-list.ts";
import { skillPrompt } from "./skill-prompt.ts";

/** The skills that a person calls with "/name". */
export function skills({ skills: provenance }: BridgeServices): Subsystem {
  const requests = {
    "skills/list": async (params: JsonRecord) => ({
      skills: await listSkills(str(params.cwd).trim() || undefined),
    }),
    "skills/prompt": async (params: JsonRecord) => {
      // When it is undefined, `skillPrompt` shows "/name" and the arguments instead.
      const display = asString(params.display) ?? undefined;
      // Required, but may be "", which means a session without a project.
      const cwd = params.cwd === "" ? "" : required(params.cwd, "cwd");
      const name = required(params.name, "name");
      const prompt = await skillPrompt(cwd, name, str(params.args), display);
      // Issued for the finished prompt, so a skill that is missing or too large throws before a
      // token exists.
      const skillToken = provenance.issue(prompt);
      return { prompt, ...(skillToken && { skillToken }) };
    },
  } satisfies Requests;
  return { requests };
}
