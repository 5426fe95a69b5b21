import { binaryName, harnessBinaryName, shortName } from "../../../shared/brand/brand-record.ts";

const words = (text: string) => new Set(text.split(/\s+/).filter(Boolean));

/** Programs that a rule may allow with any arguments inside the repository. */
export const RULEABLE_BINARIES = words(`
  ls cat head tail wc stat file du df tree pwd which whoami echo realpath basename dirname
  grep egrep fgrep rg diff cmp cut uniq sha256sum sha1sum md5sum shasum
  touch mkdir rmdir cp mv rm ln chmod
`);

/**
 * Programs whose first argument says what they do, with the ones that a rule may allow. Git's "init", "merge", "pull"
 * and "rebase" are missing on purpose: with certain options each starts any program.
 */
export const SUBCOMMAND_BINARIES: ReadonlyMap<string, ReadonlySet<string>> = new Map([
  [
    "git",
    words(`
      status diff log show blame branch tag remote stash add commit restore checkout switch fetch push reset
      mv rm ls-files rev-parse
    `),
  ],
  ["gh", words("pr issue run repo release workflow status")],
]);

/** Options that start another program or lead git elsewhere. Abbreviations of them are refused too. */
export const FORBIDDEN_LONG_OPTIONS: ReadonlyMap<string, readonly string[]> = new Map([
  ["rg", ["pre", "pre-glob", "hostname-bin"]],
  [
    "git",
    [
      "exec",
      "upload-pack",
      "receive-pack",
      "ext-diff",
      "textconv",
      "template",
      "separate-git-dir",
      "config",
      "git-dir",
      "work-tree",
      "exec-path",
      "recurse-submodules",
    ],
  ],
]);

/**
 * Options with which programs also read what the links in a folder lead to, which may be outside of the repository.
 * `diff` needs none for it. Some others of `cp` make another argument than the last the target.
 */
export const FOLLOWS_LINKS: ReadonlyMap<string, RegExp> = new Map([
  ...["grep", "egrep", "fgrep"].map((name) => [name, /^-\w*R|^--de/] as const),
  ["rg", /^-\w*L|^--fo/],
  ["cp", /^-(?![adfinPpRruv]+$)/],
]);

// Programs that run text or files which the agent may have written: approving one run says nothing about the next.
const NEVER_RULEABLE_BINARIES = words(`
  sudo su doas pkexec runuser
  sh bash zsh fish dash ksh csh tcsh
  env eval exec source xargs nohup setsid chroot time
  ssh scp sftp telnet nc ncat socat curl wget
  perl python python2 python3 ruby php lua osascript powershell pwsh cmd wsl node deno ts-node tsx
  npx bunx pnpx dlx
  ansible ansible-playbook
  awk gawk mawk nawk sed
  npm pnpm yarn bun make cargo gradle gradlew mvn composer bundle docker docker-compose go dotnet uv poetry
  pip pip3 terraform
`);

/** Whether no rule may allow the program, whatever its arguments are. */
export function neverRuleableBinary(name: string): boolean {
  if (NEVER_RULEABLE_BINARIES.has(name)) return true;
  return [binaryName(), harnessBinaryName(), shortName().toLowerCase(), ...ownNames()].includes(name);
}

/** The names of the running process: its executable and its script. */
function ownNames(): string[] {
  return process.argv
    .slice(0, 2)
    .map((word) => word.replace(/^.*[\\/]/, "").replace(/\.(?:exe|[cm]?[jt]s)$/i, ""))
    .filter((name) => name !== "");
}
