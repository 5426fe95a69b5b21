import { accessSync, constants, existsSync, statSync } from "node:fs";

/** What a hook sees of the machine besides the system's own programs. */
interface SandboxFolders {
  /** Open for writing, at its own path. */
  workspace: string;
  /** The private copy of the plugin, for reading alone. */
  plugin: string;
  temporary: string;
}

export interface Sandbox {
  program: string;
  /** What stands before the command that runs inside. */
  args(folders: SandboxFolders): string[];
}

/** The system's own sandbox, wherever the search path leads; hooks run nowhere else. */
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

/** No network, no way out of the process group that is stopped at the end. */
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
/** Debian's "awk" and others are links into it. */
const CHOSEN_PROGRAMS = "/etc/alternatives";

/** Every name space is a new one: the home folder and the network are not there. */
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
