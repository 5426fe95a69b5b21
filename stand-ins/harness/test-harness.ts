// For tests: starts a harness as the workbench does, and communicates with it.
import { type ChildProcess, spawn } from "node:child_process";
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { JsonRecord } from "../../src/shared/text/json-values.ts";
import { harnessExecutable } from "./executable.ts";

export interface HarnessOptions {
  baseUrl?: string;
  api?: string;
  /** The model's context size in tokens. */
  contextWindow?: number;
  /** Replace the usual arguments, or single variables. */
  args?: string[];
  /**
   * Spread last over the prepared variables, so an entry here replaces one of the same name.
   */
  environment?: Record<string, string>;
  approvalMode?: string;
  tools?: string;
  /** Scripts by name, as lists of steps. */
  scripts?: Record<string, JsonRecord[]>;
  /**
   * Receives the default configuration text and returns the text to write instead.
   */
  config?: (text: string) => string;
  /** A command that starts the harness, whose own command follows. */
  launcher?: string[];
}

export interface TestHarness {
  /** The working folder. */
  folder: string;
  home: string;
  child: ChildProcess;
  /** On the clock of `performance.now()`. */
  startedAt: number;
  /**
   * All frames in the order of arrival; next() marks them as seen but does not remove them.
   */
  frames: JsonRecord[];
  errors(): string;
  /**
   * The exit code, or null if a signal ended the process.
   */
  exited: Promise<number | null>;
  send(frame: JsonRecord): void;
  /** Sends a command and returns its response. */
  request(type: string, payload?: JsonRecord): Promise<JsonRecord>;
  /** Waits for the first frame that passes the test. Frames seen by an earlier call are skipped. */
  next(type: string, test?: (frame: JsonRecord) => boolean): Promise<JsonRecord>;
  /**
   * Kills the process and deletes its home folder, including the working folder, so files must be
   * read before this call.
   */
  close(): Promise<void>;
}

/**
 * The order is the one in which readCommandLine takes the arguments. An empty `tools` would also
 * need --no-tools, which is not added here; such a test passes its own `args`.
 */
export const ARGUMENTS = (tools: string, approvalMode: string) => [
  ...["--mode", "rpc-ui", "--provider", "user-practice", "--models", "user-practice/practice"],
  ...["--tools", tools, "--no-extensions", "--no-skills", "--no-rules", "--no-title"],
  ...["--approval-mode", approvalMode],
];

const CONFIG = `enabledModels:
  - "vorq/*"
  - "user-practice/*"
disabledProviders:
  - "native"
extensions: []
startup:
  quiet: true
  setupWizard: false
  checkUpdate: false
  changelogMode: "hidden"
marketplace:
  autoUpdate: "off"
dev:
  autoqa: false
  autoqaConsent: "denied"
mcp:
  enableProjectConfig: false
  notifications: false
lsp:
  enabled: true
  shared: false
async:
  enabled: false
bash:
  autoBackground:
    enabled: false
memory:
  backend: "off"
advisor:
  enabled: false
prewalk:
  enabled: false
autolearn:
  enabled: false
tools:
  xdev: false
  approval:
    "mcp__notes_delete": prompt
ask:
  enabled: true
astGrep:
  enabled: true
`;

/**
 * The spaces are part of the document: an entry at two spaces belongs below the "providers:" line
 * that the caller puts first. The URL is quoted as JSON, which readYaml understands.
 */
const provider = (id: string, baseUrl: string, api: string, contextWindow: number) => `  ${id}:
    baseUrl: ${JSON.stringify(baseUrl)}
    api: ${api}
    apiKey: VORQ_HARNESS_PROVIDER_1_KEY
    authHeader: true
    models:
      - id: "practice"
        name: "Practice"
        contextWindow: ${contextWindow}
        maxTokens: 32768
        input: [text, image]
      - id: "other"
        name: "Other"
        contextWindow: ${contextWindow}
        maxTokens: 32768
`;

/** The configuration lists the same server once for each protocol, so that tests can switch. */
const models = (baseUrl: string, api: string, contextWindow = 128_000) => {
  const apis = ["openai-responses", "openai-completions", "anthropic-messages"];
  // Here the protocol name serves as the provider's id too, so "openai-completions/practice"
  // selects the same server with that protocol.
  const all = apis.map((one) => provider(one, baseUrl, one, contextWindow));
  return ["providers:\n", provider("user-practice", baseUrl, api, contextWindow), ...all].join("");
};

export async function startHarness(options: HarnessOptions = {}): Promise<TestHarness> {
  const home = mkdtempSync(join(tmpdir(), "harness-"));
  const folder = join(home, "project");
  // readDirectories accepts this folder only because it lies inside HOME joined with
  // PI_CONFIG_DIR, so the three values must change together.
  const agent = join(home, ".state/harness/agent-1");
  for (const path of [folder, agent, join(home, "scripts")]) mkdirSync(path, { recursive: true });
  writeFileSync(join(agent, "config.yml"), options.config?.(CONFIG) ?? CONFIG);
  const baseUrl = options.baseUrl ?? "http://127.0.0.1:1";
  writeFileSync(
    join(agent, "models.yml"),
    models(baseUrl, options.api ?? "openai-responses", options.contextWindow),
  );
  for (const [name, steps] of Object.entries(options.scripts ?? {})) {
    writeFileSync(join(home, "scripts", `${name}.json`), JSON.stringify(steps));
  }
  // Built from nothing but PATH and fixed values. Inheriting the whole environment could bring in
  // a proxy or key variable that checkVariables refuses.
  const environment = {
    PATH: process.env.PATH,
    HOME: home,
    PI_CONFIG_DIR: ".state/harness",
    PI_CODING_AGENT_DIR: agent,
    PI_CODING_AGENT_SESSION_DIR: join(home, ".state/harness/sessions"),
    OMP_SKIP_SETUP: "1",
    VORQ_OMP_KEY: "use-gate",
    VORQ_HARNESS_PROVIDER_1_KEY: "practice-key",
    STANDIN_SCRIPTS: join(home, "scripts"),
    STANDIN_LOG: join(home, "journal"),
    ...options.environment,
  };
  const tools = options.tools ?? "read,bash,edit,ask,glob,grep,todo,write";
  const args = options.args ?? ARGUMENTS(tools, options.approvalMode ?? "write");
  const executable = await harnessExecutable();
  // Taken after the executable is found, so that this search does not count as starting time.
  const startedAt = performance.now();
  // Without a launcher the executable is the program. With the launcher ["a", "b"], "a" is the
  // program and its words are "b", the executable and then the arguments.
  const [program = executable, ...words] = [...(options.launcher ?? []), executable, ...args];
  const child = spawn(program, words, { cwd: folder, env: environment });
  return { ...talkWith(child, folder, home), startedAt };
}

function talkWith(child: ChildProcess, folder: string, home: string): Omit<TestHarness, "startedAt"> {
  const frames: JsonRecord[] = [];
  // Holds the frame objects themselves, so two frames with equal contents are still told apart.
  const seen = new Set<JsonRecord>();
  let wake: (() => void)[] = [];
  let errors = "";
  // The pieces of the line that is not finished yet. If '{"a"' arrives first and ':1}\n{"b"' next,
  // the pieces join to '{"a":1}' at the line break, and '{"b"' begins the new list.
  let pending: string[] = [];
  let commands = 0;
  child.stderr?.setEncoding("utf8").on("data", (text: string) => {
    errors += text;
  });
  child.stdout?.setEncoding("utf8").on("data", (text: string) => {
    // Lines with pictures arrive in many pieces.
    const [rest = "", ...lines] = text.split("\n");
    pending.push(rest);
    for (const line of lines) {
      frames.push(JSON.parse(pending.join("")));
      pending = [line];
    }
    // The waiters are woken once per chunk, after all its frames are stored. Each one searches
    // again and waits anew if its frame is not there.
    for (const go of wake.splice(0)) go();
  });
  const exited = new Promise<number | null>((resolve) => {
    // "close" comes after the output streams have ended, so the last frames are already stored
    // when the waiters wake.
    child.on("close", (code) => {
      resolve(code);
      for (const go of wake.splice(0)) go();
    });
  });
  const send = (frame: JsonRecord) => void child.stdin?.write(`${JSON.stringify(frame)}\n`);
  const next = async (type: string, test: (frame: JsonRecord) => boolean = () => true) => {
    for (;;) {
      // The search comes before the exit check, so a frame sent just before the end is still
      // delivered.
      const found = frames.find((frame) => frame.type === type && !seen.has(frame) && test(frame));
      if (found) {
        seen.add(found);
        return found;
      }
      if (child.exitCode !== null) throw new Error(`the harness ended before "${type}": ${errors}`);
      await new Promise<void>((resolve) => wake.push(resolve));
    }
  };
  return {
    folder,
    home,
    child,
    frames,
    errors: () => errors,
    exited,
    send,
    next,
    request(type, payload = {}) {
      // A fresh id for each request lets several run at once, each finding its own response. It is
      // set after the payload, which therefore cannot replace it.
      const id = `test-${++commands}`;
      send({ ...payload, id, type });
      return next("response", (frame) => frame.id === id);
    },
    async close() {
      // Forgets the waiters, so a next() still waiting stays pending instead of failing during the
      // clean-up.
      wake = [];
      child.stdin?.end();
      child.kill("SIGKILL");
      // The folder is removed only when the process is gone, since it might still write there
      // before that.
      await exited;
      rmSync(home, { recursive: true, force: true });
    },
  };
}
