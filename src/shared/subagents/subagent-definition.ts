import type { SubagentColor, SubagentThoughtLevel } from "../prompts/subagent-names.ts";

/** A named role to which the agent of a session can hand work. */
export interface SubagentDefinition {
  schemaVersion: 1;
  name: string;
  /** What the role is for; the agent chooses by it. */
  description: string;
  enabled: boolean;
  color: SubagentColor;
  /** "inherit": the model and effort of the session that delegates. */
  model: string;
  thoughtLevel: SubagentThoughtLevel;
  /** "inherit": what the session that delegates may use. A list never adds to that. */
  tools: "inherit" | string[];
  /** How often the role's model may be asked. */
  maxTurns: number;
  timeoutSeconds: number;
  /** The role's instructions. */
  systemPrompt: string;
}

export type SubagentScope = "preset" | "personal" | "project" | "plugin";

export interface SubagentSource {
  scope: SubagentScope;
  /** The definition's file; "bundled:NAME" for a preset. */
  path: string;
  /** Present for the scope "plugin" alone. */
  pluginId?: string;
}

/** A definition as it was found. */
export interface SubagentInfo extends SubagentDefinition {
  id: string;
  source: SubagentSource;
  /** Changes with every change of the definition. */
  revision: string;
  /** False when another definition of the same name is used in its place. */
  effective: boolean;
  shadowedBy?: { id: string; name: string; source: SubagentSource };
  /** For presets: the person has changed it. */
  overridden?: boolean;
}

/** Which definition, in which version, a change applies to. */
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

/** The definitions that there are for a folder. */
export interface SubagentDiscovery {
  cwd: string;
  repoRoot: string | null;
  /** All of them, those hidden by another one too. */
  agents: SubagentInfo[];
  /** The ones in force, one for each name. */
  resolved: SubagentInfo[];
  diagnostics: SubagentDiagnostic[];
}
