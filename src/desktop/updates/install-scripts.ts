/*
 * Writes the scripts that finish an update after the application has ended. Both create a ready
 * file, wait for the process to exit, put the new release in place and clean up after success. The
 * shell script swaps the staged release with the target itself and can undo that, while the
 * PowerShell script leaves the replacement to the release's installer. `installerId` gives the
 * registry key under which the latter finds the existing installation.
 */
import { createHash } from "node:crypto";
import { posix, win32 } from "node:path";
import { shellWord } from "../../shared/text/shell-word.ts";
import { powerShellText } from "../../shell/system/power-shell-text.ts";

/**
 * The shell script counts pauses of a second, the PowerShell script compares the clock. Past the
 * limit the update is given up, but both go on waiting, so that they can open the application
 * again.
 */
const EXIT_TIMEOUT_SECONDS = 120;

/** What every install script knows. */
interface Handover {
  /** What is replaced. */
  target: string;
  /** The file that was downloaded. */
  download: string;
  /**
   * Written just before the wait begins. On Windows that is after the installation was identified,
   * so a failure before it leaves no ready file.
   */
  readyFile: string;
  /**
   * Deleted with all its content after a successful update.
   */
  scriptFolder: string;
  /**
   * Removed only if it is empty, so other files in it survive.
   */
  workFolder: string;
  /** The application, whose end the script waits for. */
  pid: number;
}

/**
 * The staged release, the backup and the target are exchanged by `mv`, one step after the other.
 */
interface ShellHandover extends Handover {
  platform: "darwin" | "linux";
  /** A folder beside the target that is removed at the end. */
  stageRoot: string;
  /**
   * The new release until the swap. When it doesn't start, `roll_back` moves it here again, and
   * `drop_stage` deletes it.
   */
  staged: string;
  /**
   * Holds the old application from the swap until the new one has started. If restoring fails, it
   * stays here and the script prints its path.
   */
  backup: string;
}

/** Puts the staged release in the place of the old one, and the old one back when the new one does not start. */
export function shellScript(handover: ShellHandover): string {
  const { platform, target, staged, backup, stageRoot, readyFile, download, scriptFolder, workFolder, pid } =
    handover;
  // The `posix` variant gives the same script on whatever system this code runs.
  const downloadFolder = posix.dirname(download);
  // Paths go through `shellWord`, so that the shell reads each as one word. When `waited` is 120
  // and the process still runs, the stage is dropped once and the count goes on to 121 or more,
  // which the check after the loop takes as cancelled. A process that ends during the pause after
  // the count became 120 is still updated, since 120 is not greater than 120.
  return `#!/bin/sh
set -u
target=${shellWord(target)}
staged=${shellWord(staged)}
backup=${shellWord(backup)}
stage=${shellWord(stageRoot)}
cd ${shellWord(posix.dirname(target))} || exit 1

${START[platform]}
drop_stage() {
  rm -rf "$staged"
  rmdir "$stage" 2>/dev/null
}
roll_back() {
  if [ -e "$target" ]; then mv "$target" "$staged" || return 1; fi
  mv "$backup" "$target" || return 1
  start
  drop_stage
  return 0
}

printf ready > ${shellWord(readyFile)} || exit 1

waited=0
while kill -0 ${pid} 2>/dev/null; do
  if [ "$waited" -eq ${EXIT_TIMEOUT_SECONDS} ]; then
    echo "Update cancelled because the application did not exit."
    drop_stage
  fi
  waited=$((waited + 1))
  sleep 1
done
if [ "$waited" -gt ${EXIT_TIMEOUT_SECONDS} ]; then
  # The person was promised that the application opens again.
  start
  exit 1
fi

if [ ! -e "$target" ] || [ -L "$target" ]; then
  echo "The application moved after the update was prepared."
  drop_stage
  exit 1
fi
if ! mv "$target" "$backup"; then
  echo "Could not preserve the installed application."
  start
  drop_stage
  exit 1
fi
if ! mv "$staged" "$target"; then
  echo "Could not install the update. Restoring the previous application."
  mv "$backup" "$target" && start
  drop_stage
  exit 1
fi
if ! start; then
  echo "Could not launch the update. Restoring the previous application."
  roll_back || echo "Restore failed. The previous application is saved at $backup"
  exit 1
fi

rm -rf "$backup"
rmdir "$stage" 2>/dev/null
rm -f ${shellWord(download)}
${isReleaseFolder(downloadFolder, workFolder, posix) ? `rmdir ${shellWord(downloadFolder)} 2>/dev/null\n` : ""}rm -rf ${shellWord(scriptFolder)}
rmdir ${shellWord(workFolder)} 2>/dev/null
exit 0
`;
}

/** What runs for two seconds counts as started. */
const START = {
  darwin: `start() {
  /usr/bin/open "$target"
}`,
  linux: `start() {
  (unset APPIMAGE APPDIR ARGV0; exec "$target" >/dev/null 2>&1) &
  started=$!
  sleep 2
  kill -0 "$started" 2>/dev/null && return 0
  wait "$started"
}`,
};

/** Whether this folder was made for the download. */
const isReleaseFolder = (folder: string, workFolder: string, { basename, dirname }: typeof posix) =>
  dirname(folder) === workFolder && basename(folder).startsWith("release-");

interface WindowsHandover extends Handover {
  /**
   * The script starts this only when the update fails; after success `--force-run` leaves the
   * start to the installer.
   */
  executable: string;
  appId: string;
}

/** Runs the release's own installer, which starts the new version itself. */
export function windowsScript(handover: WindowsHandover): string {
  const { target, download, executable, appId, readyFile, scriptFolder, workFolder, pid } = handover;
  const downloadFolder = win32.dirname(download);
  // The order matters: the release folder lies in the work folder, which can become empty only
  // once the former is gone.
  const emptied = [
    ...(isReleaseFolder(downloadFolder, workFolder, win32) ? [downloadFolder] : []),
    workFolder,
  ];
  // Two hives in two registry views make four lookups. Both views can show the same key, so
  // duplicates are removed, and exactly one scope must remain. Finding none or two throws before
  // the ready file exists, and then the `catch` doesn't start the application. The installer's
  // `/D=` has to be the last argument and takes the folder without quotes, even with spaces in it.
  return `$ErrorActionPreference = 'Stop'
$installer = ${powerShellText(download)}
$executable = ${powerShellText(executable)}
$folder = ${powerShellText(target)}
$ready = ${powerShellText(readyFile)}

function Test-Running { $null -ne (Get-Process -Id ${pid} -ErrorAction SilentlyContinue) }
function Remove-Empty($path) {
  if ((Test-Path -LiteralPath $path) -and -not (Get-ChildItem -LiteralPath $path -Force)) {
    Remove-Item -LiteralPath $path -Force -ErrorAction SilentlyContinue
  }
}

try {
  $scopes = @()
  $hives = @{ CurrentUser = '/currentuser'; LocalMachine = '/allusers' }
  foreach ($hive in $hives.Keys) {
    foreach ($view in 'Registry64', 'Registry32') {
      $root = [Microsoft.Win32.RegistryKey]::OpenBaseKey($hive, $view)
      $key = $root.OpenSubKey('Software\\${installerId(appId)}')
      if ($null -eq $key) { continue }
      $location = [string]$key.GetValue('InstallLocation')
      if ($location.TrimEnd('\\') -ieq $folder.TrimEnd('\\')) { $scopes += $hives[$hive] }
    }
  }
  $scopes = @($scopes | Select-Object -Unique)
  if ($scopes.Count -ne 1) {
    throw 'UPDATE_LOCATION:Cannot identify the installed Windows application. Install the release manually.'
  }

  [IO.File]::WriteAllText($ready, 'ready')

  $limit = (Get-Date).AddSeconds(${EXIT_TIMEOUT_SECONDS})
  while (Test-Running) {
    if ((Get-Date) -ge $limit) {
      # The person was promised that the application opens again, which happens below.
      Wait-Process -Id ${pid} -ErrorAction SilentlyContinue
      throw 'Update cancelled because the application did not exit.'
    }
    Start-Sleep -Milliseconds 500
  }

  $words = "/S --updated --force-run $($scopes[0]) /D=$folder"
  $run = Start-Process -FilePath $installer -ArgumentList $words -Wait -PassThru
  if ($run.ExitCode -ne 0) {
    Write-Output "The installer exited with code $($run.ExitCode)"
    Start-Process -FilePath $executable -WorkingDirectory $folder
    exit 1
  }
} catch {
  Write-Output $_.Exception.Message
  if ((Test-Path -LiteralPath $ready) -and -not (Test-Running)) {
    try { Start-Process -FilePath $executable -WorkingDirectory $folder } catch { Write-Output $_.Exception.Message }
  }
  exit 1
}

Remove-Item -LiteralPath $installer -Force -ErrorAction SilentlyContinue
Remove-Item -LiteralPath ${powerShellText(scriptFolder)} -Recurse -Force -ErrorAction SilentlyContinue
${emptied.map((folder) => `Remove-Empty ${powerShellText(folder)}`).join("\n")}
`;
}

/** The installer notes its place under the name-based id of the application. */
export function installerId(appId: string): string {
  // These 16 bytes must stay as they are, since another value leads to another id, and the
  // installation would not be found.
  const namespace = Buffer.from("50e065bc313411e69bab38c9862bdaf3", "hex");
  // The namespace is hashed before the name. Of the 20 bytes of SHA-1 the first 16 are kept.
  const id = createHash("sha1").update(namespace).update(appId).digest().subarray(0, 16);
  // Sets the upper half of the byte to version 5, for a name hashed with SHA-1: 0xa7 becomes 0x57.
  id[6] = ((id[6] ?? 0) & 0x0f) | 0x50;
  // Sets the two highest bits to the UUID variant and keeps the other six: 0xff becomes 0xbf.
  id[8] = ((id[8] ?? 0) & 0x3f) | 0x80;
  // Groups the 32 hex digits as 8-4-4-4-12.
  return id.toString("hex").replace(/^(.{8})(.{4})(.{4})(.{4})(.{12})$/, "$1-$2-$3-$4-$5");
}
