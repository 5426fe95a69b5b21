import { accessSync, chmodSync, constants, existsSync, lstatSync, rmSync, statSync } from "node:fs";
import { join } from "node:path";
import { projectOfCopy } from "../git/project-of-copy.ts";

/** The folders that a hook can see, beside the system's own programs. */
interface SandboxFolders {
  /** Writable, at its own path. */
  workspace: string;
  /** A private, read-only copy of the plugin. */
  plugin: string;
  temporary: string;
}

export interface Sandbox {
  program: string;
  /** The arguments before the command that runs in the sandbox. */
  args(folders: SandboxFolders): string[];
}

/** The system's sandbox program, at its fixed place and not from the search path. Without it no hook runs. */
export function findSandbox(platform: NodeJS.Platform = process.platform): Sandbox | undefined {
  switch (platform) {
    case "darwin":
      return usable("/usr/bin/sandbox-exec", (folders) => ["-p", macProfile(folders)]);
    case "linux":
      return usable("/usr/bin/bwrap", linuxArgs) ?? usable("/bin/bwrap", linuxArgs);
    default:
      return undefined;
  }
}

/**
 * What git runs or reads as settings, and the name of the branch. Through these a hook would start programs outside of
 * its sandbox.
 */
const GIT_SETTINGS = ["config", "config.worktree", "hooks", "info", "modules", "worktrees", "HEAD"];
/** Without one of these or "HEAD", git would take the project itself for its folder, with the settings that lie there. */
const GIT_FOLDERS = ["objects", "refs"];
/** Names another folder for all of these. Only git's folders of further worktrees contain it. */
const GIT_REDIRECT = "commondir";

const kindOf = (path: string) => lstatSync(path, { throwIfNoEntry: false });

/** In a linked worktree git needs the folder of the main checkout, which a hook may only read. */
function gitOfMainCheckout(workspace: string): string[] {
  const project = kindOf(join(workspace, ".git"))?.isFile() && projectOfCopy(workspace);
  return project ? [join(project, ".git")] : [];
}

/** The answer undoes, after a hook, what leads git from this project to other settings. */
export function rememberGit(workspace: string): () => void {
  const git = join(workspace, ".git");
  if (!kindOf(git)?.isDirectory()) return () => {};
  const redirect = join(git, GIT_REDIRECT);
  const isNew = !kindOf(redirect);
  const folders = [git, ...GIT_FOLDERS.map((name) => join(git, name))].filter((path) => existsSync(path));
  const modes = new Map(folders.map((path) => [path, statSync(path).mode]));
  return () => {
    // Folders that can't be entered are none to git.
    for (const [path, mode] of modes) if (statSync(path).mode !== mode) chmodSync(path, mode);
    if (isNew) rmSync(redirect, { recursive: true, force: true });
  };
}

function usable(program: string, args: Sandbox["args"]): Sandbox | undefined {
  try {
    accessSync(program, constants.X_OK);
    return statSync(program).isFile() ? { program, args } : undefined;
  } catch {
    return undefined;
  }
}

/** Forbids the network, and leaving the process group that is stopped at the end. */
export function macProfile({ workspace, plugin, temporary }: SandboxFolders): string {
  const filters = (kind: string, paths: string[]) =>
    paths.map((path) => ` (${kind} ${JSON.stringify(path)})`).join("");
  const subpaths = (...paths: string[]) => filters("subpath", paths);
  const literals = (...paths: string[]) => filters("literal", paths);
  const system = [
    ...["/bin", "/sbin", "/usr/bin", "/usr/sbin", "/usr/lib", "/usr/share/locale", "/System/Library"],
  ];
  const git = join(workspace, ".git");
  const settings = [...GIT_SETTINGS, GIT_REDIRECT].map((name) => join(git, name));
  const folders = GIT_FOLDERS.map((name) => join(git, name));
  return [
    "(version 1)",
    "(deny default)",
    "(allow process-exec process-fork)",
    "(deny syscall-unix (syscall-number SYS_setsid SYS_setpgid))",
    "(allow signal (target same-sandbox))",
    '(allow sysctl-read (sysctl-name-prefix "hw.") (sysctl-name "kern.osrelease" "kern.ostype" "kern.osversion" "kern.osrevision"))',
    "(allow file-read-metadata)",
    `(allow file-read* (literal "/")${subpaths(...system, workspace, plugin, temporary, ...gitOfMainCheckout(workspace))})`,
    `(allow file-write*${subpaths(workspace, temporary)})`,
    ...(kindOf(git) ? [`(deny file-write*${literals(git, ...folders)}${subpaths(...settings)})`] : []),
    '(allow file-read* file-write* (literal "/dev/null"))',
    '(allow file-read* (literal "/dev/random") (literal "/dev/urandom"))',
  ].join("\n");
}

const LINUX_SYSTEM_FOLDERS = [
  ...["/usr/bin", "/usr/sbin", "/usr/lib", "/usr/lib64", "/usr/share/locale"],
  ...["/bin", "/sbin", "/lib", "/lib64"],
];
const LINKER_CACHE = "/etc/ld.so.cache";
/** On Debian "awk" and others are links into this folder. */
const CHOSEN_PROGRAMS = "/etc/alternatives";

/** New name spaces for everything, so neither the home folder nor the network is there. */
function linuxArgs({ workspace, plugin, temporary }: SandboxFolders): string[] {
  const system = [...LINUX_SYSTEM_FOLDERS, LINKER_CACHE, CHOSEN_PROGRAMS].filter((path) => existsSync(path));
  return [
    ...["--unshare-all", "--die-with-parent", "--new-session", "--cap-drop", "ALL"],
    ...system.flatMap((path) => ["--ro-bind", path, path]),
    ...["--proc", "/proc", "--dev", "/dev"],
    ...["--bind", workspace, workspace],
    ...linuxGitArgs(join(workspace, ".git")),
    ...gitOfMainCheckout(workspace).flatMap((path) => ["--ro-bind", path, path]),
    ...["--ro-bind", plugin, plugin],
    ...["--bind", temporary, temporary],
    ...["--chdir", workspace, "--"],
  ];
}

/** A hook may add and commit, but not change git's settings. What is mounted can't be moved away either. */
function linuxGitArgs(git: string): string[] {
  const kind = kindOf(git);
  // Nothing can be mounted on a link.
  if (!kind || kind.isSymbolicLink()) return [];
  const settings = GIT_SETTINGS.map((name) => join(git, name));
  const folders = GIT_FOLDERS.map((name) => join(git, name));
  if (!kind.isDirectory() || [...settings, ...folders].some((path) => kindOf(path)?.isSymbolicLink())) {
    return ["--ro-bind", git, git];
  }
  const hooks = join(git, "hooks");
  return [
    ...["--bind", git, git],
    ...settings.flatMap((path) => ["--ro-bind-try", path, path]),
    ...folders.flatMap((path) => ["--bind-try", path, path]),
    ...(kindOf(hooks) ? [] : ["--tmpfs", hooks, "--remount-ro", hooks]),
  ];
}
