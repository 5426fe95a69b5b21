import type { SessionUser } from "../../shared/settings/settings.ts";
import { endpointForSettings } from "../gateway/endpoint-rule.ts";
import { getSettings } from "../settings/host-settings.ts";
import { readJsonResult } from "../state/json-file.ts";
import { settingsFile } from "../state/state-directory.ts";
import type { ProjectMemoryAccount } from "./memory-scope.ts";

/**
 * Answers a reader of the account to which project memory belongs: one that is signed in and validated. There is none
 * with only an API key, or while settings and validation disagree.
 */
export function projectMemoryAccountReader(
  validatedUser: () => SessionUser | null | undefined,
): () => ProjectMemoryAccount | undefined {
  let known: ProjectMemoryAccount | undefined;
  const read = () => {
    const user = validatedUser();
    const settings = getSettings();
    const { baseUrl, credential } = endpointForSettings(settings);
    if (!user?.id || !credential?.headers.cookie || !isSameAccount(settings.sessionUser, user))
      return undefined;
    return {
      endpoint: baseUrl,
      userId: user.id,
      ...(user.organization && { organizationId: user.organization.id }),
      ...(user.team && { teamId: user.team.id }),
    };
  };
  return () => {
    // A settings file that can't be read at this moment, for instance while it is edited, does not mean a sign-out.
    if (readJsonResult(settingsFile()).status !== "corrupt") known = read();
    return known;
  };
}

function isSameAccount(stored: SessionUser | null, validated: SessionUser): boolean {
  return (
    stored?.id === validated.id &&
    stored?.organization?.id === validated.organization?.id &&
    stored?.team?.id === validated.team?.id
  );
}
