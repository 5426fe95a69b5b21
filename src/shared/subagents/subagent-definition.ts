import type { SubagentColor, SubagentThoughtLevel } from "../prompts/subagent-names.ts";

/** A role for subagents, to which a session's agent can delegate work. */
export interface SubagentDefinition {
  schemaVersion: 1;
  name: string;
  /** The role's purpose, by which the agent chooses it. */
  description: string;
  enabled: boolean;
  color: SubagentColor;
  /** "inherit" for the model and effort of the delegating session. */
  model: string;
  thoughtLevel: SubagentThoughtLevel;
  /** "inherit" for all tools of the delegating session. A list can only select from these. */
  tools: "inherit" | string[];
  /** The maximum number of model calls. */
  maxTurns: number;
  timeoutSeconds: number;
  /** The role's instructions. */
  systemPrompt: string;
}

export type SubagentScope = "preset" | "personal" | "project" | "plugin";

export interface SubagentSource {
  scope: SubagentScope;
  /** The path of the definition's file; "bundled:NAME" for a preset. */
  path: string;
  /** Set only for the scope "plugin". */
  pluginId?: string;
}

/** A definition with its origin and state. */
export interface SubagentInfo extends SubagentDefinition {
  id: string;
  source: SubagentSource;
  /** Changes with the definition's content. */
  revision: string;
  /** False when another definition with the same name is used instead. */
  effective: boolean;
  shadowedBy?: { id: string; name: string; source: SubagentSource };
  /** For presets: the person has changed it. */
  overridden?: boolean;
}

/** Identifies the definition and the version that a change is for. */
export type SubagentIdentity = Pick<SubagentInfo, "id" | "source" | "revision">;

export type SubagentDiagnosticCode =
  | "unsafe-path"
  | "read-error"
  | "limit"
  | "invalid-definition"
  | "duplicate-name"
  | "invalid-overrides"
  | "invalid-plugin"
  | "unsafe-plugin-agent"
  | "invalid-plugins";

export interface SubagentDiagnostic {
  path: string;
  code: SubagentDiagnosticCode;
  message: string;
}

/** The definitions available in a folder. */
export interface SubagentDiscovery {
  cwd: string;
  repoRoot: string | null;
  /** All definitions, including hidden ones. */
  agents: SubagentInfo[];
  /** The definitions in use, one for each name. */
  resolved: SubagentInfo[];
  diagnostics: SubagentDiagnostic[];
}
