import { existsSync } from "node:fs";
import { basename, resolve } from "node:path";
import { isDirectory } from "../../files/is-directory.ts";
import { hasForeignBlank, trimBlanks } from "../command-approval.ts";
import { isGitCheckout, type PathsInRepository, repositoryPathProblem } from "../repository-root.ts";
import {
  MAX_PATTERN_CHARS,
  opaquePattern,
  type PatternRejection,
  type PermissionPattern,
  ruleablePattern,
} from "./permission-pattern.ts";
import {
  FOLLOWS_LINKS,
  FORBIDDEN_LONG_OPTIONS,
  neverRuleableBinary,
  RULEABLE_BINARIES,
  SUBCOMMAND_BINARIES,
} from "./programs.ts";

const ARGUMENT_SLOT = "<>";
const PATH_SLOT = "<path>";
const MAX_COMMAND_CHARS = 512;
const MAX_COMMAND_TOKENS = 24;
const MAX_SUBCOMMAND_TOKENS = 2;

const SHELL_METACHARACTERS = /[;&|<>$(){}[\]!*?~\\`"'\u0000-\u001f\u007f]/;
const BINARY = /^(?:[\w.+-]+|(?:\/[\w.+-]+)+)$/;
const SUBCOMMAND_TOKEN = /^[a-z][a-z0-9]*(?:-[a-z0-9]+)*$/;
const LONG_FLAG_WITH_VALUE = /^(--[A-Za-z0-9][A-Za-z0-9-]*)=(.*)$/;

/** The command with slots for its arguments: "git add src/main.c" becomes "git add <path>". */
export function normalizeCommandPattern(
  name: string,
  raw: string,
  paths: PathsInRepository,
): PermissionPattern {
  const tool = name.trim().toLowerCase() || "bash";
  const command = trimBlanks(raw);
  const refuse = (why: PatternRejection) => opaquePattern(tool, [tool, command], why);
  if (command === "") return refuse("no-command");
  if (command.length > MAX_COMMAND_CHARS) return refuse("command-too-long");
  if (SHELL_METACHARACTERS.test(command) || hasForeignBlank(command)) return refuse("shell-metacharacters");
  const tokens = command.split(/ +/);
  if (tokens.length > MAX_COMMAND_TOKENS) return refuse("too-many-tokens");

  const [program = "", ...args] = tokens;
  if (!BINARY.test(program) || program.includes("..")) return refuse("invalid-binary");
  const binary = program.slice(program.lastIndexOf("/") + 1);
  const unversioned = binary.toLowerCase().replace(/[\d.]+$/, "");
  if (neverRuleableBinary(binary) || neverRuleableBinary(unversioned)) return refuse("never-ruleable-binary");
  if (!RULEABLE_BINARIES.has(program) && !SUBCOMMAND_BINARIES.has(program)) return refuse("unlisted-binary");
  if (!isGitCheckout(paths.repoRoot)) return refuse("no-repository");

  const found = commandTemplate(program, args, paths);
  if (typeof found === "string") return refuse(found);
  const pattern = ruleablePattern("cmd", tool, [found.template.join(" ")]);
  if (pattern.key.length > MAX_PATTERN_CHARS) return refuse("command-too-long");
  return found.danger ? { ...refuse(found.danger), refusedAs: pattern.key } : pattern;
}

function commandTemplate(
  program: string,
  args: string[],
  paths: PathsInRepository,
): { template: string[]; danger?: PatternRejection | undefined } | PatternRejection {
  const verbs = SUBCOMMAND_BINARIES.get(program);
  const template = [program];
  const target = args.findLastIndex((arg) => !arg.startsWith("-"));
  let positionals = 0;
  let verbTokens = 0;
  /** Why an approval of similar commands doesn't cover this one. A refusal does. */
  let danger: PatternRejection | undefined;
  for (const [place, token] of args.entries()) {
    if (isForbiddenOption(program, token) || (verbs && token === "--")) return "forbidden-flag";
    if (token.startsWith("-")) {
      if (verbs && verbTokens === 0) return "missing-subcommand";
      const [, flag, value] = LONG_FLAG_WITH_VALUE.exec(token) ?? [];
      if (flag === undefined || value === undefined) {
        template.push(token);
        continue;
      }
      const problem = argumentProblem(value, paths);
      if (problem) return problem;
      if (verbs && looksLikePath(value) && !stands(value, paths)) return "missing-subcommand";
      template.push(`${flag}=${slotOf(value)}`);
      continue;
    }
    const mayBeVerb = verbs && positionals === verbTokens && verbTokens < MAX_SUBCOMMAND_TOKENS;
    positionals += 1;
    if (mayBeVerb && SUBCOMMAND_TOKEN.test(token)) {
      if (verbTokens === 0 && !verbs.has(token)) return "missing-subcommand";
      verbTokens += 1;
      template.push(token);
      continue;
    }
    const problem = argumentProblem(token, paths);
    if (problem) return problem;
    if (program === "cp" && place < target)
      danger ??= copyProblem(token, args[target] ?? "", paths) ?? undefined;
    // These would reach git's own files too, with every commit and all that an undo needs.
    if (["rm", "chmod"].includes(program) && isGitCheckout(resolve(paths.cwd, token)))
      danger ??= "git-directory";
    if (program === "diff" && isDirectory(resolve(paths.cwd, token))) return "outside-repo";
    // A word that is not a path may be a revision or a remote, and a rule must not allow others of these.
    if (verbs && !(looksLikePath(token) && stands(token, paths))) return "missing-subcommand";
    template.push(slotOf(token));
  }
  return verbs && verbTokens === 0 ? "missing-subcommand" : { template, danger };
}

function isForbiddenOption(program: string, token: string): boolean {
  if (FOLLOWS_LINKS.get(program)?.test(token)) return true;
  if (!token.startsWith("--")) return false;
  const [name = ""] = token.slice(2).split("=");
  return name !== "" && (FORBIDDEN_LONG_OPTIONS.get(program) ?? []).some((option) => option.startsWith(name));
}

/** Bare names are checked too, since they may be links that lead out of the repository. */
function argumentProblem(argument: string, paths: PathsInRepository): PatternRejection | null {
  if (looksLikePath(argument) && /[=:]/.test(argument)) return "outside-repo";
  return repositoryPathProblem(argument, paths);
}

/**
 * Copying a checkout could bring git's own files to a place where they take effect. In the target's folder a link may
 * stand under the copy's name, and `cp` would write to the file behind it; so it would in a folder that it adds to.
 */
function copyProblem(source: string, target: string, paths: PathsInRepository): PatternRejection | null {
  if (isGitCheckout(resolve(paths.cwd, source))) return "git-directory";
  const copy = `${target}/${basename(source)}`;
  return isDirectory(resolve(paths.cwd, copy)) ? "outside-repo" : repositoryPathProblem(copy, paths);
}

/**
 * Whether the path exists. "feature/login" may be a branch and "ana/shop" a project, and a rule for paths must not
 * apply to them.
 */
const stands = (path: string, { cwd }: PathsInRepository) => existsSync(resolve(cwd, path));
const looksLikePath = (token: string) => token === "." || token === ".." || token.includes("/");
const slotOf = (argument: string) => (looksLikePath(argument) ? PATH_SLOT : ARGUMENT_SLOT);
