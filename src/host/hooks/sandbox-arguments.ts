import { accessSync, constants, existsSync, statSync } from "node:fs";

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
  const subpaths = (...paths: string[]) => paths.map((path) => ` (subpath ${JSON.stringify(path)})`).join("");
  const system = [
    ...["/bin", "/sbin", "/usr/bin", "/usr/sbin", "/usr/lib", "/usr/share/locale", "/System/Library"],
  ];
  return [
    "(version 1)",
    "(deny default)",
    "(allow process-exec process-fork)",
    "(deny syscall-unix (syscall-number SYS_setsid SYS_setpgid))",
    "(allow signal (target same-sandbox))",
    '(allow sysctl-read (sysctl-name-prefix "hw.") (sysctl-name "kern.osrelease" "kern.ostype" "kern.osversion" "kern.osrevision"))',
    "(allow file-read-metadata)",
    `(allow file-read* (literal "/")${subpaths(...system, workspace, plugin, temporary)})`,
    `(allow file-write*${subpaths(workspace, temporary)})`,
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
    ...["--ro-bind", plugin, plugin],
    ...["--bind", temporary, temporary],
    ...["--chdir", workspace, "--"],
  ];
}
