export const PROJECT_MEMORY_MAX_ENTRIES = 50;
export const PROJECT_MEMORY_MAX_TEXT_LENGTH = 2000;
export const PROJECT_MEMORY_MAX_TOTAL_TEXT_LENGTH = 12_000;
export const PROJECT_MEMORY_MAX_PROMPT_LENGTH = 20_000;

/** The signed-in account that owns a project's memory. */
export interface ProjectMemoryAccount {
  /** The gateway's base URL. */
  endpoint: string;
  userId: string;
  organizationId?: string;
  teamId?: string;
}

/** One project folder under one account. */
export interface ProjectMemoryScope extends ProjectMemoryAccount {
  id: string;
  /** The real path of the folder. */
  workspace: string;
}

/** A preference that the person saved by hand. Times are milliseconds since 1970. */
export interface ProjectMemoryEntry {
  id: string;
  text: string;
  createdAt: number;
  updatedAt: number;
  approvedAt: number;
  source: { kind: "manual" };
}

/** An account's setting, used by projects without their own. */
export interface ProjectMemoryDefaults {
  id: string;
  enabled: boolean;
  revision: number;
}

export interface ProjectMemoryState {
  scope: ProjectMemoryScope;
  /** Null when the account's setting applies. */
  enabledOverride: boolean | null;
  defaultEnabled: boolean;
  defaultRevision: number;
  enabled: boolean;
  revision: number;
  entries: ProjectMemoryEntry[];
}
