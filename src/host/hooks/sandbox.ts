/*
 * Runs one hook command inside the system's sandbox and turns every failure into a status.
 * `runSandboxedHook` first refuses cancelled or malformed requests, then `runPrepared` checks the
 * places, copies the plugin, compares both identities, tries the sandbox with an empty command and
 * finally runs the real one. The private folders are made through a callback, so that the outer
 * function knows them and can remove them however the run ends.
 */
import { mkdtempSync, realpathSync, statSync } from "node:fs";
import { homedir, tmpdir } from "node:os";
import { isAbsolute, join } from "node:path";
import { t } from "../../shared/language/ui-language.ts";
import { isProjectless } from "../../shared/sessions/projectless-folder.ts";
import { errorMessage } from "../../shared/text/error-message.ts";
import { boundedUtf8Size } from "../../shared/text/utf8-size.ts";
import { log } from "../diagnostics/log.ts";
import { canonicalPath, isWithin } from "../files/path-containment.ts";
import { hookPluginContentDigest, hookWorkspaceIdentity } from "./digests.ts";
import { type HookOutcome, runHookProcess } from "./hook-process.ts";
import { copyPluginSnapshot, removeTemporaryDirectory } from "./plugin-snapshot.ts";
import { findSandbox, rememberGit, type Sandbox } from "./sandbox-arguments.ts";

/**
 * Upper limits for a request. Larger values are refused, not reduced.
 */
const MAX_TIMEOUT_MS = 60_000;
const MAX_OUTPUT_BYTES = 1024 * 1024;
const MAX_INPUT_BYTES = 16_384;
/**
 * The trial run has its own small limits, but its time is taken from the hook's.
 */
const PROBE_TIMEOUT_MS = 2000;
const PROBE_OUTPUT_BYTES = 1024;

interface SandboxedHookRequest {
  /** The absolute path of a program. */
  command: string;
  args: readonly string[];
  workspaceRoot: string;
  /** The identity of the folder to which the person agreed; another one is refused. */
  workspaceIdentity: string;
  /**
   * Only read by the host. The hook gets a copy and is told its path in CLAUDE_PLUGIN_ROOT.
   */
  pluginRoot: string;
  /** The digest of the files to which the person agreed; others are refused. */
  pluginContentDigest: string;
  /** The host's own state folder, which no hook may reach. */
  privateRoot: string;
  signal?: AbortSignal;
  /**
   * Whole milliseconds from 1 to 60,000, shared by the trial run and the command.
   */
  timeoutMs: number;
  maxOutputBytes: number;
  input: string;
}

/** Runs a plugin's command with a private copy of the plugin and access to the project alone. Never fails. */
export async function runSandboxedHook(
  request: SandboxedHookRequest,
  sandbox: Sandbox | undefined = findSandbox(),
): Promise<HookOutcome> {
  // Checked in this order, a cancelled turn is reported as "cancelled" even if the sandbox is
  // missing too.
  if (request.signal?.aborted) return { status: "cancelled" };
  if (!isSound(request)) return { status: "failed" };
  if (!sandbox) return { status: "unavailable" };
  const folders: string[] = [];
  const makeFolder = (name: string) => {
    // The temporary folder may be reached through a link, as on macOS, while sandbox rules apply
    // to real paths.
    const folder = realpathSync(mkdtempSync(join(tmpdir(), `${name}-`)));
    // Newest first, so folders are removed in the reverse order of their creation.
    folders.unshift(folder);
    return folder;
  };
  try {
    // Without `await` the folders would be removed while the hook still runs, and a rejection
    // would miss the `catch`.
    return await runPrepared(request, sandbox, makeFolder);
  } catch {
    return { status: "failed" };
  } finally {
    for (const folder of folders) {
      // One folder that can't be removed must neither keep the others nor replace the hook's
      // outcome.
      try {
        removeTemporaryDirectory(folder);
      } catch (error) {
        log("hooks", "could not remove a temporary folder:", errorMessage(error));
      }
    }
  }
}

function isSound({ command, timeoutMs, maxOutputBytes, input }: SandboxedHookRequest): boolean {
  // `Number.isInteger` also refuses NaN, infinity and fractions such as 0.5.
  const isWhole = (value: number, maximum: number) =>
    Number.isInteger(value) && value >= 1 && value <= maximum;
  return (
    isAbsolute(command) &&
    isWhole(timeoutMs, MAX_TIMEOUT_MS) &&
    isWhole(maxOutputBytes, MAX_OUTPUT_BYTES) &&
    boundedUtf8Size(input, MAX_INPUT_BYTES) !== null
  );
}

async function runPrepared(
  request: SandboxedHookRequest,
  { program, args: sandboxArgs }: Sandbox,
  makeFolder: (name: string) => string,
): Promise<HookOutcome> {
  const { signal, timeoutMs, maxOutputBytes, input, pluginContentDigest } = request;
  // Links are resolved first, or a link to the home folder would pass as a project.
  const workspace = realpathSync(request.workspaceRoot);
  const installed = realpathSync(request.pluginRoot);
  if (!areApart(workspace, installed, canonicalPath(request.privateRoot))) {
    return { status: "failed", output: noPlaceForHooks() };
  }

  const plugin = makeFolder("plugin-hook-snapshot");
  // The digest is taken from the copy, which is what will run. Later changes to the installed
  // files can't reach it.
  if (!isCopied(installed, plugin, pluginContentDigest)) return { status: "changed" };
  // Asked before and after the trial run, since the folder could be replaced in the meantime.
  const isSameWorkspace = () =>
    hookWorkspaceIdentity(workspace).workspaceIdentity === request.workspaceIdentity;
  if (!isSameWorkspace()) return { status: "changed" };

  const temporary = makeFolder("plugin-hook");
  // HOME and TMPDIR share a folder that is deleted afterwards, so nothing a hook stores there
  // lasts.
  const environment = {
    PATH: "/usr/bin:/bin:/usr/sbin:/sbin",
    HOME: temporary,
    TMPDIR: temporary,
    LANG: "C.UTF-8",
    CLAUDE_PLUGIN_ROOT: plugin,
  };
  const inside = sandboxArgs({ workspace, plugin, temporary });
  const began = Date.now();
  // Tries the same sandbox arguments with a command that does nothing. This separates a sandbox
  // that doesn't work ("unavailable") from a hook that fails ("failed").
  const probe = await runHookProcess(
    program,
    [...inside, "/bin/sh", "-c", "exit 0"],
    environment,
    workspace,
    {
      signal,
      timeoutMs: Math.min(PROBE_TIMEOUT_MS, timeoutMs),
      maxOutputBytes: PROBE_OUTPUT_BYTES,
    },
  );
  if (probe.status === "cancelled") return probe;
  if (probe.status === "timeout") return { status: "timeout" };
  if (probe.status !== "success") return { status: "unavailable" };
  if (!isSameWorkspace()) return { status: "changed" };
  // If the trial took 200 of 1500 ms, the command gets 1300.
  const left = timeoutMs - (Date.now() - began);
  if (left < 1) return { status: "timeout" };
  // Must come before the command, because it records the state of `.git` to go back to.
  const restoreGit = rememberGit(workspace);
  try {
    // The `await` keeps git's state from being restored before the hook has ended.
    return await runHookProcess(
      program,
      [...inside, request.command, ...request.args],
      environment,
      workspace,
      { signal, timeoutMs: left, maxOutputBytes, input },
    );
  } finally {
    restoreGit();
  }
}

/**
 * Whether a hook can reach neither the host's state nor the whole home folder, and the project does not contain the
 * plugin.
 */
function areApart(workspace: string, plugin: string, privateRoot: string): boolean {
  // `isWithin` takes the outer folder first. A project below the home folder is fine, but not the
  // home folder or a parent of it.
  const home = canonicalPath(homedir());
  return (
    statSync(workspace).isDirectory() &&
    statSync(plugin).isDirectory() &&
    !isWithin(workspace, home) &&
    !isWithin(plugin, home) &&
    !isWithin(workspace, privateRoot) &&
    // The folder of a session without a project is inside the host's state, but has only the session's files.
    (!isWithin(privateRoot, workspace) || isProjectless(workspace)) &&
    !isWithin(plugin, privateRoot) &&
    !isWithin(workspace, plugin) &&
    !isWithin(plugin, workspace)
  );
}

/**
 * A function, so the language is chosen when the message is needed and not at import.
 */
const noPlaceForHooks = () =>
  t(
    "Hooks de plugins não rodam na pasta pessoal nem em pastas que contêm os dados do aplicativo. Abra a pasta de um projeto, ou recuse o hook.",
    "Plugin hooks don't run in the home folder or in folders that contain the app's data. Open a project folder, or deny the hook.",
  );

/**
 * `copy` must be an empty folder. A plugin that can't be copied or read counts as changed, so it
 * doesn't run.
 */
function isCopied(installed: string, copy: string, expected: string): boolean {
  try {
    copyPluginSnapshot(installed, copy);
    return hookPluginContentDigest(copy) === expected;
  } catch {
    return false;
  }
}
