import { homedir } from "node:os";
import path from "node:path";
import { getLanguage } from "../../../../shared/language/ui-language.ts";

export type Environment = Readonly<Record<string, string | undefined>>;

/** The private directories of one harness child. */
export interface HarnessDirectories {
  runtimeDir: string;
  agentDir: string;
  sessionDir: string;
}

/** The private files can't be kept apart from the person's own, so no child may start. */
export class HarnessRuntimeIsolationError extends Error {
  override name = "HarnessRuntimeIsolationError";

  constructor() {
    super("Não foi possível isolar os arquivos privados do agente.");
  }
}

/** The variable in which the harness expects the gateway's key; the child only gets a placeholder. */
export const KEY_ENV = "VORQ_OMP_KEY";
/** The variable that tells the child in which language the person reads its messages. */
const LANGUAGE_ENV = "UI_LANGUAGE";
const KEY_PLACEHOLDER = "use-gate";

// Variables that would bypass the private configuration: settings of the harness and the workbench, credentials of
// model vendors, telemetry, and proxies that would see the model traffic.
const DENIED_PREFIXES = [
  ...["OMP_", "PI_", "VORQ_"],
  ...["OPENAI_", "ANTHROPIC_", "GOOGLE_", "GEMINI_", "AZURE_", "AWS_", "BEDROCK_", "MISTRAL_", "COHERE_"],
  ...["GROQ_", "TOGETHER_", "OPENROUTER_", "DEEPSEEK_", "XAI_", "OLLAMA_", "LM_STUDIO_", "COPILOT_"],
  "OTEL_",
  ...["HTTP_PROXY", "HTTPS_PROXY", "ALL_PROXY", "NO_PROXY", "NODE_USE_ENV_PROXY"],
  ...["GLOBAL_AGENT_HTTP_PROXY", "GLOBAL_AGENT_HTTPS_PROXY", "GLOBAL_AGENT_NO_PROXY"],
];

/** The environment of a harness child: the host's variables without those above, and its private directories. */
export function harnessChildEnv(
  directories: HarnessDirectories,
  baseEnv: Environment = process.env,
  platform: NodeJS.Platform = process.platform,
): Record<string, string> {
  const paths = pathRules(platform);
  const configDir = relativeHarnessConfigDir(directories.runtimeDir, baseEnv, platform);
  const runtimeDir = paths.resolve(directories.runtimeDir);
  for (const folder of [directories.agentDir, directories.sessionDir]) {
    if (!isStrictlyInside(folder, runtimeDir, paths)) throw new HarnessRuntimeIsolationError();
  }
  return {
    ...scrubHarnessEnvironment(baseEnv),
    PI_CONFIG_DIR: configDir,
    PI_CODING_AGENT_DIR: paths.resolve(directories.agentDir),
    PI_CODING_AGENT_SESSION_DIR: paths.resolve(directories.sessionDir),
    OMP_SKIP_SETUP: "1",
    // Windows would look for "git" in the opened folder first, and many commands run without a question.
    ...(platform === "win32" && { NoDefaultCurrentDirectoryInExePath: "1" }),
    [KEY_ENV]: KEY_PLACEHOLDER,
    [LANGUAGE_ENV]: getLanguage(),
  };
}

export function scrubHarnessEnvironment(baseEnv: Environment = process.env): Record<string, string> {
  const kept: Record<string, string> = {};
  for (const [name, value] of Object.entries(baseEnv)) {
    const upper = name.toUpperCase();
    if (value !== undefined && !DENIED_PREFIXES.some((prefix) => upper.startsWith(prefix)))
      kept[name] = value;
  }
  return kept;
}

/** The runtime directory relative to the child's home folder, as the harness expects it. */
export function relativeHarnessConfigDir(
  runtimeDir: string,
  baseEnv: Environment = process.env,
  platform: NodeJS.Platform = process.platform,
): string {
  const paths = pathRules(platform);
  if (!paths.isAbsolute(runtimeDir)) throw new HarnessRuntimeIsolationError();
  const home = effectiveChildHome(baseEnv, platform);
  const relative = paths.relative(home, paths.resolve(runtimeDir)) || ".";
  // On Windows no relative path leads to another drive.
  if (
    paths.isAbsolute(relative) ||
    !samePath(paths.resolve(home, relative), paths.resolve(runtimeDir), platform)
  ) {
    throw new HarnessRuntimeIsolationError();
  }
  return relative;
}

export function effectiveChildHome(
  baseEnv: Environment = process.env,
  platform: NodeJS.Platform = process.platform,
): string {
  const paths = pathRules(platform);
  const home = (
    envValue(baseEnv, platform === "win32" ? "USERPROFILE" : "HOME", platform) ?? homedir()
  ).trim();
  if (!paths.isAbsolute(home)) throw new HarnessRuntimeIsolationError();
  return paths.resolve(home);
}

/** Windows ignores letter case in the names of variables. */
function envValue(env: Environment, name: string, platform: NodeJS.Platform): string | undefined {
  if (platform !== "win32") return env[name];
  const [first] = Object.keys(env)
    .filter((key) => key.toUpperCase() === name)
    .sort();
  return first === undefined ? undefined : env[first];
}

function isStrictlyInside(folder: string, parent: string, paths: path.PlatformPath): boolean {
  if (!paths.isAbsolute(folder)) return false;
  const relative = paths.relative(parent, paths.resolve(folder));
  const outside = relative === ".." || relative.startsWith(`..${paths.sep}`) || paths.isAbsolute(relative);
  return relative !== "" && !outside;
}

function samePath(one: string, other: string, platform: NodeJS.Platform): boolean {
  return platform === "win32" ? one.toLowerCase() === other.toLowerCase() : one === other;
}

const pathRules = (platform: NodeJS.Platform) => (platform === "win32" ? path.win32 : path.posix);
