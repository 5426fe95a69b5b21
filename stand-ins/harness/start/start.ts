/*
 * Turns the command line, the environment and two YAML files into one checked Start value, or
 * throws a StartRefusal that gives the reason. The order of steps matters: the command line comes
 * first because its provider is passed to readConfig, and the directories come before the files
 * because they say where models.yml and config.yml lie. The variables are checked after the
 * models, because the models name the key variables that must exist. fromFile turns an error of
 * reading or parsing into a refusal that names the file.
 */
import { readFileSync } from "node:fs";
import { isAbsolute, join, normalize, relative, resolve, sep } from "node:path";
import { type Config, type Model, readConfig, readModels } from "./config-files.ts";

const APPROVAL_MODES = ["always-ask", "write", "yolo"] as const;
type ApprovalMode = (typeof APPROVAL_MODES)[number];
const EFFORTS = ["off", "minimal", "low", "medium", "high", "xhigh", "max"];

/** The checked arguments, environment and configuration of a harness process. */
export interface Start {
  cwd: string;
  sessionDirectory: string;
  model: Model;
  models: Model[];
  /** The value of a provider's key variable. */
  keyOf(model: Model): string | undefined;
  tools: string[];
  approvalMode: ApprovalMode;
  instructions: string;
  effort: string;
  config: Config;
}

/** The harness refuses to start; the message is the single line that says why. */
export class StartRefusal extends Error {}

export function readStart(words: readonly string[], environment: NodeJS.ProcessEnv, cwd: string): Start {
  const asked = readCommandLine(words);
  const { agentDirectory, sessionDirectory } = readDirectories(environment);
  const models = fromFile(join(agentDirectory, "models.yml"), readModels);
  const config = fromFile(join(agentDirectory, "config.yml"), (file) => readConfig(file, asked.provider));
  checkVariables(environment, models);
  // readCommandLine has only compared the prefix, so this is where the model itself must exist.
  // "user-practice/practice" matches provider "user-practice" with id "practice".
  const model = models.find((one) => `${one.provider}/${one.id}` === asked.model);
  if (!model) throw new StartRefusal(`models.yml does not list ${asked.model}`);
  return {
    cwd,
    sessionDirectory,
    model,
    models,
    // Reads the environment at each call. A model without a keyName gives undefined, while a named
    // variable was non-empty when checkVariables ran.
    keyOf: ({ keyName }) => (keyName ? environment[keyName] : undefined),
    tools: asked.tools,
    approvalMode: asked.approvalMode,
    instructions: asked.instructions,
    effort: asked.effort,
    config,
  };
}

function readCommandLine(words: readonly string[]) {
  // The helpers below take words from the front of this copy, so the order of their calls is the
  // order the arguments must have, and the caller's array stays as it is.
  const rest = [...words];
  const flag = (name: string, needed: boolean) => {
    if (rest[0] === name) return rest.shift() !== undefined;
    if (needed) throw new StartRefusal(`${name} expected${rest[0] ? `, not ${rest[0]}` : ""}`);
    return false;
  };
  const value = (name: string, allowed?: readonly string[]) => {
    const given = rest.shift();
    // A word with two dashes counts as the next flag, not as a value. An empty word passes, which
    // is how an empty --tools is given.
    if (given === undefined || given.startsWith("--")) throw new StartRefusal(`${name} needs a value`);
    if (allowed && !allowed.includes(given)) {
      throw new StartRefusal(`${name} must be one of ${allowed.join(", ")}, not ${given}`);
    }
    return given;
  };
  const needed = (name: string, allowed?: readonly string[]) => {
    flag(name, true);
    return value(name, allowed);
  };

  needed("--mode", ["rpc-ui"]);
  const provider = needed("--provider");
  const model = needed("--models");
  if (!model.startsWith(`${provider}/`)) throw new StartRefusal(`--models must begin with ${provider}/`);
  // Splitting "" gives one empty name, and the filter removes it, so that an empty --tools becomes
  // an empty list.
  const tools = needed("--tools").split(",").filter(Boolean);
  for (const name of ["--no-extensions", "--no-skills", "--no-rules", "--no-title"]) flag(name, true);
  const approvalMode = needed("--approval-mode", APPROVAL_MODES) as ApprovalMode;
  // The value is taken only to move past it; nothing of it reaches the result.
  if (flag("-e", false)) value("-e");
  if (flag("--no-tools", false) !== (tools.length === 0)) {
    throw new StartRefusal("--no-tools goes with an empty --tools, and only with it");
  }
  // Takes the word directly instead of through value(), because instructions may themselves begin
  // with "--".
  const instructions = flag("--append-system-prompt", false) ? readInstructions(rest.shift()) : "";
  const effort = flag("--thinking", false) ? value("--thinking", EFFORTS) : "off";
  // This also catches known flags in the wrong place: --append-system-prompt after --thinking is
  // still left over here.
  if (rest[0] !== undefined) throw new StartRefusal(`${rest[0]} is no known argument here`);
  return { provider, model, tools, approvalMode, instructions, effort };
}

function readInstructions(given: string | undefined): string {
  if (!given) throw new StartRefusal("--append-system-prompt needs a value");
  // One line that is an absolute path names a file to read. Text with a line break is taken
  // literally, even if it begins with a slash.
  if (!isAbsolute(given) || given.includes("\n")) return given;
  return fromFile(given, (file) => readFileSync(file, "utf8"));
}

function readDirectories(environment: NodeJS.ProcessEnv) {
  const homeName = process.platform === "win32" ? "USERPROFILE" : "HOME";
  const home = environment[homeName] ?? "";
  if (!isAbsolute(home)) throw new StartRefusal(`${homeName} must be an absolute path`);
  const configured = environment.PI_CONFIG_DIR ?? "";
  if (configured === "" || isAbsolute(configured)) throw new StartRefusal("PI_CONFIG_DIR must be relative");
  const runtimeDirectory = resolve(home, configured);
  const inside = (name: string) => {
    const folder = environment[name] ?? "";
    // The relative path is "" for the runtime directory itself, begins with ".." outside it, and
    // stays absolute on another Windows drive; all three are refused. Below /h/.state/harness, the
    // folder /h/.state/harness/agent-1 gives "agent-1" and passes. Comparing the whole first part
    // lets a folder named "..x" count as inside.
    const below = relative(runtimeDirectory, normalize(folder));
    if (!isAbsolute(folder) || below === "" || below.split(sep)[0] === ".." || isAbsolute(below)) {
      throw new StartRefusal(`${name} must be a folder inside ${runtimeDirectory}`);
    }
    return folder;
  };
  return {
    agentDirectory: inside("PI_CODING_AGENT_DIR"),
    sessionDirectory: inside("PI_CODING_AGENT_SESSION_DIR"),
  };
}

/** Variables that would reveal the person's own harness, models, proxies or keys to the agent. */
const DENIED =
  /^(?:OMP_|PI_|VORQ_|OPENAI_|ANTHROPIC_|GOOGLE_|GEMINI_|AZURE_|AWS_|BEDROCK_|MISTRAL_|COHERE_|GROQ_|TOGETHER_|OPENROUTER_|DEEPSEEK_|XAI_|OLLAMA_|LM_STUDIO_|COPILOT_|OTEL_|HTTP_PROXY|HTTPS_PROXY|ALL_PROXY|NO_PROXY|NODE_USE_ENV_PROXY|GLOBAL_AGENT_HTTP_PROXY|GLOBAL_AGENT_HTTPS_PROXY|GLOBAL_AGENT_NO_PROXY)/;

function checkVariables(environment: NodeJS.ProcessEnv, models: readonly Model[]): void {
  const fixed: Record<string, string> = { OMP_SKIP_SETUP: "1", VORQ_OMP_KEY: "use-gate" };
  for (const [name, wanted] of Object.entries(fixed)) {
    if (environment[name] !== wanted) throw new StartRefusal(`${name} must be ${wanted}`);
  }
  // Models without a keyName add nothing, and a variable that several models share is checked
  // once.
  const keys = new Set(models.flatMap(({ keyName }) => keyName ?? []));
  for (const name of keys) {
    if (!environment[name]) throw new StartRefusal(`${name} is missing, which models.yml names`);
  }
  const allowed = new Set([
    ...keys,
    ...Object.keys(fixed),
    "PI_CONFIG_DIR",
    "PI_CODING_AGENT_DIR",
    "PI_CODING_AGENT_SESSION_DIR",
  ]);
  for (const name of Object.keys(environment)) {
    // The pattern sees the name in capitals, so http_proxy is refused like HTTP_PROXY. The
    // exceptions are compared exactly as written.
    if (DENIED.test(name.toUpperCase()) && !allowed.has(name)) {
      throw new StartRefusal(`${name} must not reach the agent`);
    }
  }
}

function fromFile<T>(file: string, read: (file: string) => T): T {
  try {
    return read(file);
  } catch (error) {
    throw new StartRefusal(`${file}: ${error instanceof Error ? error.message : String(error)}`);
  }
}
