/*
 * Judges by a tool call's command whether it may start a server, and yields the texts of a tool's
 * result. The command line is split into simple commands, and one that looks like a server is
 * enough. Each command loses its prefixes first and is then judged by its program: some are ruled
 * out at once, package runners go by the script's name, and others are looked up in a table or,
 * failing that, searched for telling words. What can't be read within the limits counts as no
 * server.
 */
import { asArray, asRecord, asString, type JsonRecord } from "../../../shared/text/json-values.ts";

// Finds shell commands that may start a development server, so that their output is searched for its address. Only
// words are compared: redirections, variables and substitutions are not interpreted.

const PREVIEW_TOOLS = new Set(["bash", "shell", "terminal"]);
const PREVIEW_COMMAND_CHARS = 8 * 1024;
/**
 * Holds both for the words of one command and for the commands of one line.
 */
const PREVIEW_COMMAND_WORDS = 128;

/**
 * Their arguments may name a server without starting one, as in `cat dev.log`.
 */
const NON_SERVER_COMMANDS = new Set(
  (
    "cat bat head tail less more sed awk grep rg find fd ls tree git curl wget http xh echo printf jq yq " +
    "vitest jest mocha pytest read test ["
  ).split(" "),
);
const SERVER_SCRIPT_PARTS = new Set(["dev", "develop", "serve", "server", "start", "preview"]);
/**
 * One of these outweighs a server part: `dev:test` has `dev` and `test`, and so starts none.
 */
const NON_SERVER_SCRIPT_PARTS = new Set(
  "test tests e2e lint check typecheck build doc docs read search".split(" "),
);
const PACKAGE_RUNNERS = new Set(["npm", "pnpm", "yarn", "bun"]);
/** Commands that run the command after them. */
const COMMAND_PREFIXES = new Set(["env", "exec", "nohup", "command", "cross-env", "cross-env-shell"]);
const ENVIRONMENT_ASSIGNMENT = /^[A-Za-z_][A-Za-z0-9_]*=/;
/**
 * The word must stand between separators or the ends: `./start-server.sh` matches by `-server.`,
 * while `runserver` does not match.
 */
const SERVER_WORD = /(?:^|[/_.:-])(?:dev|server|serve|preview|listen)(?:$|[/_.:-])/i;

/** Whether the tool call's command may start a server. */
export function previewEligible(toolName: string, args: JsonRecord): boolean {
  if (!PREVIEW_TOOLS.has(toolName.trim().toLowerCase())) return false;
  const command = asString(args.command);
  const cmd = asString(args.cmd);
  // The same text in both arguments is fine; only a contradiction is refused.
  if (command !== null && cmd !== null && command !== cmd) return false;
  const line = command ?? cmd;
  // A backquote or `$(` refuses the whole line, even inside quotes, because what it would run is
  // unknown.
  if (line === null || line.length > PREVIEW_COMMAND_CHARS || /[\0`]|\$\(/.test(line)) return false;
  return shellSegments(line)?.some(segmentStartsServer) ?? false;
}

/** The texts of a tool result, with a line break between them. */
export function* previewToolOutput(result: unknown): Generator<string> {
  let first = true;
  for (const element of asArray(asRecord(result)?.content) ?? []) {
    const part = asRecord(element);
    const text = part?.type === "text" ? asString(part.text) : null;
    if (text === null) continue;
    // The break comes before each text but the first, so skipped elements add none and the output
    // doesn't end with one.
    if (!first) yield "\n";
    first = false;
    yield text;
  }
}

/** The words of each simple command of the line, or null when it can't be read within the limits. */
function shellSegments(line: string): string[][] | null {
  const segments: string[][] = [];
  let words: string[] = [];
  let word = "";
  let quote = "";
  let withinLimits = true;

  const endWord = () => {
    // Empty words are dropped, so several spaces in a row, or a pair of quotes with nothing in it,
    // add no word.
    if (word !== "") words.push(word);
    word = "";
    if (words.length > PREVIEW_COMMAND_WORDS) withinLimits = false;
  };
  const endSegment = () => {
    endWord();
    if (words.length > 0) segments.push(words);
    words = [];
    if (segments.length > PREVIEW_COMMAND_WORDS) withinLimits = false;
  };

  // `cd web && npm run dev` becomes the two commands `cd web` and `npm run dev`. The loop stops as
  // soon as a limit is passed.
  for (let index = 0; index < line.length && withinLimits; index++) {
    const character = line.charAt(index);
    const next = line.charAt(index + 1);
    // Takes the next character as it is, so an escaped space or quote stays in the word. Between
    // single quotes a backslash is an ordinary character.
    if (character === "\\" && next !== "" && quote !== "'") {
      word += next;
      index++;
    } else if (quote !== "") {
      if (character === quote) quote = "";
      else word += character;
    } else if (/['"]/.test(character)) quote = character;
    // Two separators in a row leave an empty segment, which is skipped.
    else if (/[\n\r;&|()]/.test(character)) endSegment();
    else if (/\s/.test(character)) endWord();
    else word += character;
  }
  // The last command has no separator behind it. A quote that is still open afterwards makes the
  // line unreadable.
  endSegment();
  return quote === "" && withinLimits ? segments : null;
}

function segmentStartsServer(segment: string[]): boolean {
  const words = withoutPrefixes(segment);
  const executable = commandName(words[0]);
  // `cd` is named here because a folder such as `dev` would otherwise pass as a telling word.
  if (executable === "" || executable === "cd" || NON_SERVER_COMMANDS.has(executable)) return false;
  if (executable === "node" && words.includes("--test")) return false;
  if ((executable === "go" || executable === "deno") && words[1] === "test") return false;
  if (executable === "npx" || executable === "bunx") {
    // Skips one option at most: `npx --yes vite` is judged as `vite`.
    return directServerCommand(words.slice(words[1]?.startsWith("-") ? 2 : 1));
  }
  if ((executable === "pnpm" || executable === "yarn") && words[1] === "dlx") {
    return directServerCommand(words.slice(2));
  }
  // Only the script's name counts here, so telling words further back in the command change
  // nothing.
  if (PACKAGE_RUNNERS.has(executable)) return serverPackageScript(words);
  // The search for words lets programs through that the table doesn't know, such as `./dev.sh`.
  return directServerCommand(words) || words.some((word) => SERVER_WORD.test(word));
}

function withoutPrefixes(segment: string[]): string[] {
  let start = 0;
  for (;;) {
    const word = segment[start];
    if (word === undefined) return [];
    // The duration goes along with `timeout`: `timeout 30 npm run dev` goes on at `npm`. Prefixes
    // may follow one another, so the loop repeats until a word is none.
    if (commandName(word) === "timeout" && segment.length > start + 1) start += 2;
    else if (ENVIRONMENT_ASSIGNMENT.test(word) || COMMAND_PREFIXES.has(commandName(word))) start += 1;
    else return segment.slice(start);
  }
}

function serverPackageScript(words: string[]): boolean {
  // `pnpm dev` names the script at once, `npm run start-server` after `run`; the latter splits
  // into `start` and `server`. A bare `yarn` has no script and starts none.
  const script = (words[1] === "run" || words[1] === "run-script" ? words[2] : words[1])?.toLowerCase();
  if (!script || script.startsWith("-")) return false;
  const parts = script.split(/[:._-]+/);
  return (
    parts.some((part) => SERVER_SCRIPT_PARTS.has(part)) &&
    !parts.some((part) => NON_SERVER_SCRIPT_PARTS.has(part))
  );
}

/** Programs that start a server when one of these is their first argument; an empty list: always. */
const SERVER_ARGUMENTS: Readonly<Record<string, readonly string[]>> = {
  next: ["dev", "start"],
  nuxt: ["dev", "preview", "start"],
  astro: ["dev", "preview"],
  webpack: ["serve"],
  "react-scripts": ["start"],
  "vue-cli-service": ["serve"],
  ng: ["serve"],
  gatsby: ["develop"],
  parcel: ["serve"],
  "webpack-dev-server": [],
  serve: [],
  "http-server": [],
  "live-server": [],
  uvicorn: [],
  gunicorn: [],
  wrangler: ["dev"],
  vercel: ["dev"],
  netlify: ["dev"],
  flask: ["run"],
  "django-admin": ["runserver"],
  "manage.py": ["runserver"],
  rails: ["server", "s"],
  rackup: [],
  jekyll: ["serve"],
};

function directServerCommand(words: string[]): boolean {
  const executable = commandName(words[0]);
  const argument = words[1]?.toLowerCase();
  if (executable === "vite") {
    // Without an argument, or with options first, `vite` serves; `vite build` does not.
    return !argument || argument.startsWith("-") || ["dev", "serve", "preview"].includes(argument);
  }
  if (executable === "php") return words[1] === "-S";
  if (executable === "docker") return words[1] === "compose" && words[2] === "up";
  if (/^python(?:3(?:\.\d+)?)?$/.test(executable)) return words[1] === "-m" && words[2] === "http.server";
  // Looks at own keys only, so a program named `constructor` doesn't find what each object
  // inherits.
  const wanted = Object.hasOwn(SERVER_ARGUMENTS, executable) ? SERVER_ARGUMENTS[executable] : undefined;
  if (!wanted) return false;
  return wanted.length === 0 || (argument !== undefined && wanted.includes(argument));
}

function commandName(word: string | undefined): string {
  // Goes by the last part of the path in lower case, so `./manage.py` finds `manage.py`. A missing
  // word gives an empty name.
  return (word ?? "").split("/").at(-1)?.toLowerCase() ?? "";
}
