import {
  CONTRACT_FIELDS,
  isMemoryScopeId,
  PLACEMENT_FLAGS,
  type SessionRegistryEntry,
} from "./registry-entry.ts";

/**
 * What a save makes of the stored entry, so that a writer replaces only what it changed since it read: a goal, a
 * flag or a foreign key that another writer stored meanwhile stays. Null refuses the save.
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
    // Compared with what the caller had read, not with what is stored now.
    if (!(key in changed && differs(changed[key], changed.raw?.[key]))) keepCurrent(key);
  }
  for (const flag of PLACEMENT_FLAGS) keepCurrent(flag);
  return { ...merged, raw };
}

/** A save may repeat the memory scope that a session has, but neither bind, move nor remove it. */
export function admitsMemoryScope(
  current: SessionRegistryEntry | undefined,
  changed: SessionRegistryEntry,
): boolean {
  const carried = changed.projectMemoryScopeId;
  const inRaw = changed.raw?.projectMemoryScopeId;
  if (carried !== undefined && !isMemoryScopeId(carried)) return false;
  if (changed.raw && "projectMemoryScopeId" in changed.raw && !isMemoryScopeId(inRaw)) {
    // The caller may hand back an unreadable value just as it was read.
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
