/*
 * Reads the agent mode and the permission mode of a session back from the `raw` record of its
 * registry entry, where a missing entry or record counts as nothing stored.
 */
import { normalizePermissionMode } from "../../shared/settings/permission-modes.ts";
import type { PermissionMode } from "../../shared/settings/settings.ts";
import type { AgentMode } from "../../shared/timeline/timeline-item.ts";
import type { SessionRegistryEntry } from "../sessions/registry-entry.ts";

// The modes of a session's last turn, in the `raw` of its entry.

export const MODE_KEY = "ompMode";
export const PERMISSION_MODE_KEY = "permissionMode";

export function storedMode(entry: SessionRegistryEntry | undefined): AgentMode | undefined {
  // Other stored values count as none, so callers never get an unknown mode.
  const mode = entry?.raw?.[MODE_KEY];
  return mode === "plan" || mode === "build" ? mode : undefined;
}

export function storedPermissionMode(entry: SessionRegistryEntry | undefined): PermissionMode {
  return normalizePermissionMode(entry?.raw?.[PERMISSION_MODE_KEY]);
}
