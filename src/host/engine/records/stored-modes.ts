/*
 * Keeps a session's two modes in its registry entry and checks them whenever they are read, since
 * `raw` may hold any value. The writer compares through the same readers, so an unchanged choice
 * costs no save. The readers differ when nothing usable is stored: one answers undefined, the
 * other still answers a permission mode.
 */
import type { SessionTimeline } from "../../../shared/protocol/agent-events.ts";
import { normalizePermissionMode } from "../../../shared/settings/permission-modes.ts";
import type { PermissionMode } from "../../../shared/settings/settings.ts";
import type { AgentMode } from "../../../shared/timeline/timeline-item.ts";
import type { SessionModes } from "../../runners/session-runner.ts";
import type { SessionRegistryEntry } from "../../sessions/registry-entry.ts";
import { writeFailure } from "../../state/state-directory.ts";
import { sessionNotFound } from "../messages.ts";
import type { Engine } from "../state/engine.ts";

// The modes of a session's last turn, or those chosen since, in the `raw` of its entry.

export const MODE_KEY = "ompMode";
export const PERMISSION_MODE_KEY = "permissionMode";

export function storeModes(
  { registry }: Pick<Engine, "registry">,
  sessionId: string,
  { mode, permissionMode }: SessionModes,
): void {
  const entry = registry.getEntry(sessionId);
  if (!entry) throw new Error(sessionNotFound());
  if (storedMode(entry) === mode && storedPermissionMode(entry) === permissionMode) return;
  // Copies `raw` first, so that its other keys survive the save.
  const raw = { ...entry.raw, [MODE_KEY]: mode, [PERMISSION_MODE_KEY]: permissionMode };
  // A save that did not succeed throws, so the caller can't take the modes for stored.
  if (!registry.saveRegistry({ [sessionId]: { ...entry, raw } })) throw writeFailure(sessionNotFound());
}

/** The modes as the page shows them; without those that were never stored. */
export function storedModes(
  entry: SessionRegistryEntry | undefined,
): Pick<SessionTimeline, "mode" | "permissionMode"> {
  const mode = storedMode(entry);
  // Looks at the raw value, because `storedPermissionMode` answers a mode even when none was
  // stored.
  const hasPermissionMode = entry?.raw?.[PERMISSION_MODE_KEY] !== undefined;
  return {
    ...(mode && { mode }),
    ...(hasPermissionMode && { permissionMode: storedPermissionMode(entry) }),
  };
}

export function storedMode(entry: SessionRegistryEntry | undefined): AgentMode | undefined {
  const mode = entry?.raw?.[MODE_KEY];
  // An unknown value such as "chat" counts as absent, and `storedModes` then leaves `mode` out.
  return mode === "plan" || mode === "build" ? mode : undefined;
}

export function storedPermissionMode(entry: SessionRegistryEntry | undefined): PermissionMode {
  return normalizePermissionMode(entry?.raw?.[PERMISSION_MODE_KEY]);
}
