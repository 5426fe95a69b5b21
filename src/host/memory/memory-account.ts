import type { HostSettings, SessionUser } from "../../shared/settings/settings.ts";
import { getSettings } from "../settings/host-settings.ts";
import { readJsonResult } from "../state/json-file.ts";
import { settingsFile } from "../state/state-directory.ts";
import type { ProjectMemoryAccount } from "./memory-scope.ts";

/**
 * Answers the account that owns project memory now: one that signed in and was validated. An API key alone owns
 * none, and while settings and validation disagree nobody does.
 */
export function projectMemoryAccountReader(
  validatedUser: () => SessionUser | null | undefined,
  readSettings: () => HostSettings = getSettings,
): () => ProjectMemoryAccount | undefined {
  let known: ProjectMemoryAccount | undefined;
  const read = () => {
    const before = readSettings();
    if (!before.sessionCookieHeader?.trim()) return undefined;
    const user = validatedUser();
    // The validation may have taken long enough for another window to sign out.
    const after = readSettings();
    if (!user?.id || !isSameConnection(before, after)) return undefined;
    if (!isSameAccount(before.sessionUser, user) || !isSameAccount(after.sessionUser, user)) return undefined;
    return {
      endpoint: after.baseUrl,
      userId: user.id,
      ...(user.organization && { organizationId: user.organization.id }),
      ...(user.team && { teamId: user.team.id }),
    };
  };
  return () => {
    // Nobody signed out because a file is being edited.
    if (readJsonResult(settingsFile()).status !== "corrupt") known = read();
    return known;
  };
}

function isSameConnection(a: HostSettings, b: HostSettings): boolean {
  return (
    a.baseUrl === b.baseUrl &&
    a.sessionCookieHeader === b.sessionCookieHeader &&
    a.sessionOrigin === b.sessionOrigin
  );
}

function isSameAccount(stored: SessionUser | undefined, validated: SessionUser): boolean {
  return (
    stored?.id === validated.id &&
    stored?.organization?.id === validated.organization?.id &&
    stored?.team?.id === validated.team?.id
  );
}
