import {
  CONTRACT_FIELDS,
  isMemoryScopeId,
  PLACEMENT_FLAGS,
  type SessionRegistryEntry,
} from "./registry-entry.ts";

/**
 * Merges a saved entry into the stored one, so that a writer only replaces what it has changed since it read the
 * entry: a goal, a flag or an unknown key that was stored meanwhile stays. Null refuses the save.
 */
export function mergeEntry(
  current: SessionRegistryEntry | undefined,
  changed: SessionRegistryEntry,
): SessionRegistryEntry | null {
  if (!admitsMemoryScope(current, changed)) return null;
  if (!current) return changed;
  const merged = { ...changed };
  const raw: Record<string, unknown> = { ...current.raw, ...changed.raw };
  const keepCurrent = (key: KeptField) => {
    takeOver(key, current.raw ?? {}, raw);
    takeOver(key, current, merged);
  };

  keepCurrent("projectMemoryScopeId");
  for (const { key, differs } of CONTRACT_FIELDS) {
    // Compared with the value that the caller had read, not with the stored one.
    if (!(key in changed && differs(changed[key], changed.raw?.[key]))) keepCurrent(key);
  }
  for (const flag of PLACEMENT_FLAGS) keepCurrent(flag);
  return { ...merged, raw };
}

/** Whether a save leaves the session's memory scope unchanged: it may neither set, change nor remove it. */
export function admitsMemoryScope(
  current: SessionRegistryEntry | undefined,
  changed: SessionRegistryEntry,
): boolean {
  const carried = changed.projectMemoryScopeId;
  const inRaw = changed.raw?.projectMemoryScopeId;
  if (carried !== undefined && !isMemoryScopeId(carried)) return false;
  if (changed.raw && "projectMemoryScopeId" in changed.raw && !isMemoryScopeId(inRaw)) {
    // The caller may pass on an invalid value unchanged.
    const readAsSuch = current?.raw && "projectMemoryScopeId" in current.raw && !current.projectMemoryScopeId;
    if (!readAsSuch) return false;
  }
  const requested = carried ?? (isMemoryScopeId(inRaw) ? inRaw : undefined);
  if (isMemoryScopeId(inRaw) && inRaw !== requested) return false;
  return !current || requested === undefined || requested === current.projectMemoryScopeId;
}

type KeptField = "projectMemoryScopeId" | "goal" | "handoff" | "archived" | "pinned";

function takeOver(key: KeptField, from: object, to: Partial<Record<KeptField, unknown>>): void {
  if (key in from) to[key] = (from as Record<KeptField, unknown>)[key];
  else delete to[key];
}
