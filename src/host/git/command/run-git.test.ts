/*
 * Runs real git in temporary folders, and shell scripts in its place, to pin down what `runGit`
 * answers when git can't start, takes too long, prints too much or may not run hooks. `fakeGit`
 * puts such a script first in PATH. Tests hand that PATH over as an option, or stub it for the
 * whole process when the script must also answer the questions that `runGit` asks beforehand about
 * version and settings. Those answers stay in the module's state, so such tests reset the modules
 * and import it again.
 */
import type { ChildProcess, execFile } from "node:child_process";
import { chmodSync, existsSync, readFileSync, statSync, writeFileSync } from "node:fs";
import { delimiter, join, win32 } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { afterEach, expect, test, vi } from "vitest";
import { setLanguage } from "../../../shared/language/ui-language.ts";
import { temporaryFolder } from "../../files/temporary-folder.fixture.ts";
import { limitThatRunsOut } from "../git.fixture.ts";
import { failure, timedOutWhy } from "./git-failure.ts";
import { gitProgram, runGit } from "./run-git.ts";
import { stopProcessTree } from "./stop-process-tree.ts";

afterEach(() => setLanguage("pt-BR"));

/** Replaces git by a script. */
function fakeGit(script: string): { folder: string; environment: Record<string, string> } {
  const folder = temporaryFolder();
  writeFileSync(join(folder, "git"), `#!/bin/sh\n${script}\n`);
  chmodSync(join(folder, "git"), 0o755);
  // The rest of PATH stays, since the scripts themselves need `head`, `sleep` and `seq`.
  return { folder, environment: { PATH: `${folder}${delimiter}${process.env.PATH}` } };
}

// The missing folder is reported by the child's error event, while the file as a folder and the
// NUL character make the start itself throw. Both ways must end in `spawnError`.
test("what keeps git from starting is an answer, not an exception", async () => {
  const folder = temporaryFolder();
  writeFileSync(join(folder, "file"), "");
  for (const [args, cwd] of [
    [["status"], join(folder, "missing")],
    [["status"], join(folder, "file")],
    [["status\0"], folder],
  ] as const) {
    const result = await runGit(args, cwd);
    expect(result).toMatchObject({ ok: false, stdout: "", timedOut: false });
    expect(result.spawnError).not.toBe("");
  }
});

test("a hook may open its output by name, as in a terminal", async () => {
  const folder = temporaryFolder();
  await runGit(["init", "-q"], folder);
  const hook = "#!/bin/sh -e\necho checking > /dev/stderr\nexit 1\n";
  writeFileSync(join(folder, ".git/hooks/pre-commit"), hook, { mode: 0o755 });
  const who = ["-c", "user.name=Ana", "-c", "user.email=ana@example.test"];
  const commit = [...who, "commit", "--allow-empty", "-m", "one"];
  // Without `chosen`, `core.hooksPath` would point to the null device and the hook would not run
  // at all.
  const { stderr } = await runGit(commit, folder, { chosen: true, runsHooks: true });
  expect(stderr).toBe("checking\n");
});

test("git runs hooks also where no temporary files can be made", async () => {
  const folder = temporaryFolder();
  writeFileSync(join(folder, "a"), "");
  // The path leads through a regular file, so no folder can be created there.
  vi.stubEnv("TMPDIR", join(folder, "a/gone"));
  const { ok } = await runGit(["--version"], folder, { runsHooks: true }).finally(vi.unstubAllEnvs);
  expect(ok).toBe(true);
});

test("the folder alone says which repository is meant", async () => {
  const folder = temporaryFolder();
  await runGit(["init", "-q"], folder);
  // Set only after `init`. No module reset is needed, because `ambientEnvironment` reads
  // `process.env` anew on each run.
  vi.stubEnv("GIT_DIR", join(folder, "elsewhere"));
  const { stdout } = await runGit(["rev-parse", "--git-dir"], folder);
  vi.unstubAllEnvs();
  expect(stdout.trim()).toBe(".git");
});

test("what git adds to a repository is flushed, so that a power failure leaves no empty object", async () => {
  const folder = temporaryFolder();
  const trace = join(folder, "trace");
  await runGit(["init", "-q"], folder);
  writeFileSync(join(folder, "file"), "text");
  await runGit(["add", "file"], folder, { environment: { GIT_TRACE2_EVENT: trace } });
  expect(readFileSync(trace, "utf8")).toContain("hardware-flush");
});

test.each([
  ["2.34.1", "core.fsyncObjectFiles=true"],
  ["2.55.0", "core.fsync=committed"],
])("git %s is told to flush in its own words", async (version, setting) => {
  const { folder, environment } = fakeGit(`[ "$1" = version ] && echo "git version ${version}" || echo "$@"`);
  vi.stubEnv("PATH", environment.PATH);
  // `lasting` and `gitKnown` are set once per module instance, so the copy imported above may
  // already hold the real git's version.
  vi.resetModules();
  const { runGit: runThisGit } = await import("./run-git.ts");
  const { stdout } = await runThisGit(["add", "file"], folder);
  vi.unstubAllEnvs();
  // Without a "g" flag only the first match counts: `core.fsync=committed` stands before
  // `core.fsyncMethod=batch`.
  expect(stdout.match(/core\.fsync\w*=\w+/)?.[0]).toBe(setting);
});

test("hooks that a repository's settings name run only when the person has chosen the action", async () => {
  const answers = `case "$*" in
    version) echo "git version 2.54.0" ;;
    config*hook*) printf 'hook.a=b.command\\0hook.a=b.event\\0' ;;
    *) echo "$@" ;;
  esac`;
  const { folder, environment } = fakeGit(answers);
  vi.stubEnv("PATH", environment.PATH);
  vi.resetModules();
  const { runGit: runThisGit } = await import("./run-git.ts");
  // From `hook.a=b.event` the word `event` is cut and `enabled` put in its place. The "=" within
  // the name is why `-c` would not do here.
  const off = "--config-env=hook.a=b.enabled=GIT_OPTIONAL_LOCKS";
  // `commandOf` skips `-c` and its value and finds `update-index`, which is not among the commands
  // that only read, so the named hooks are looked up.
  const args = ["-c", "core.splitIndex=false", "update-index"];
  expect((await runThisGit(args, folder)).stdout).toContain(off);
  expect((await runThisGit(args, folder, { chosen: true })).stdout).not.toContain(off);
  vi.unstubAllEnvs();
});

test("output past the cap stops git and keeps what fitted", async () => {
  const { folder, environment } = fakeGit("head -c 9000000 /dev/zero; sleep 30");
  const plain = await runGit([], folder, { environment });
  expect(plain).toMatchObject({ ok: false, overflowed: true });
  // 9,000,000 bytes exceed the cap of 8,388,608, and the chunk that crosses it is cut to the room
  // left. Zero bytes are one character each, so the text's length equals the bytes kept.
  expect(plain.stdout).toHaveLength(8 * 1024 * 1024);
});

test("truncated output lets git run to its end, but endless errors do not", async () => {
  const { folder, environment } = fakeGit('head -c 9000000 /dev/zero; echo done >"$0.end"');
  const cut = await runGit([], folder, { environment, truncateStdout: true });
  expect(cut).toMatchObject({ ok: true, stdoutTruncated: true, overflowed: false });
  expect(cut.stdout).toHaveLength(8 * 1024 * 1024);
  // The script writes this file after its output, so it shows that git was not stopped at the cap.
  expect(existsSync(join(folder, "git.end"))).toBe(true);

  const noisy = fakeGit("head -c 9000000 /dev/zero >&2; sleep 30");
  const stopped = await runGit([], noisy.folder, { environment: noisy.environment, truncateStdout: true });
  expect(stopped).toMatchObject({ ok: false, overflowed: true });
});

/** Runs git until it has made a file, when its time is over. */
async function outOfTime(folder: string, environment: Record<string, string>, file: string) {
  const runOut = limitThatRunsOut(60_000);
  // The process group sends the time-out through `stopProcessTree` instead of signalling git
  // alone; it also makes `ok` false after a time-out, whatever the exit status.
  const result = runGit([], folder, { timeoutMs: 60_000, environment, killProcessGroup: true });
  await runOut(() => existsSync(join(folder, file)));
  return result;
}

test("a time-out stops what git started as well", async () => {
  // The background loop ignores TERM and lasts about three seconds, longer than the grace of two,
  // so it has to be killed rather than asked.
  const stubborn = `(trap '' TERM; for i in $(seq 60); do echo >>"$0.alive"; sleep 0.05; done) & sleep 30`;
  const { folder, environment } = fakeGit(stubborn);
  const result = await outOfTime(folder, environment, "git.alive");
  expect(result).toMatchObject({ ok: false, timedOut: true });
  const alive = () => statSync(join(folder, "git.alive")).size;
  const before = alive();
  // At one write per 50 ms, a surviving loop would add several lines in this time.
  await wait(200);
  expect(alive()).toBe(before);
});

test("a hook that takes too long brings back what it had set aside", async () => {
  // A program that is only being started would miss the signal, so it says when it runs.
  const works = `sh -c 'echo >"$0.works"; exec sleep 30' "$0"`;
  // A shell runs its trap only once the program in the foreground has ended, so the interrupt must
  // reach the sleeping program too, not just the hook's shell.
  const hook = `echo work >"$0.txt"; trap 'mv "$0.aside" "$0.txt"; exit 1' INT; mv "$0.txt" "$0.aside"; ${works}`;
  const { folder, environment } = fakeGit(hook);
  const result = await outOfTime(folder, environment, "git.works");
  expect(result).toMatchObject({ ok: false, timedOut: true });
  expect(existsSync(join(folder, "git.txt"))).toBe(true);
});

test("on Windows the tree is ended by the system's own tool", async () => {
  const calls: unknown[] = [];
  const run = ((file: string, args: string[], _options: object, done: () => void) => {
    calls.push([file, ...args]);
    done();
  }) as unknown as typeof execFile;
  const child = { pid: 7, kill: (signal: string) => calls.push(signal) } as unknown as ChildProcess;
  await stopProcessTree(child, 2000, "win32", run);
  // The order matters: `taskkill` finds descendants through their parent, so the child itself is
  // killed only afterwards.
  expect(calls).toEqual([["taskkill", "/PID", "7", "/T", "/F"], "SIGKILL"]);
});

test("a failure tells what, why, how, and what git said on one line", () => {
  setLanguage("en");
  expect(failure("A.", "", "C.", " fatal:\n  no ").message).toBe("A. C. (git: fatal: no)");
  // The mark counts towards the limit of 200: 199 letters and "…".
  expect(failure("A.", "B.", "C.", "x".repeat(250)).message).toBe(`A. B. C. (git: ${"x".repeat(199)}…)`);
  // Both flags are set to show that the time-out is named first; the next check clears it to reach
  // the overflow.
  const result = { stdout: "", stderr: "", spawnError: "", ok: false, timedOut: true, overflowed: true };
  expect(timedOutWhy(result, "other")).toBe("Git didn't respond within 10 seconds.");
  expect(timedOutWhy({ ...result, timedOut: false }, "other")).toContain("exceeded 8 MB");
});

test("on Windows git is started by its full path, never out of a project", () => {
  const folder = temporaryFolder();
  // No `git.exe` exists in the folder, so this is the fallback to the first usable place. The
  // relative "." must not become that place, and quotes around an entry must not end up in the
  // path.
  for (const PATH of [`.;${folder}`, `"${folder}"`])
    expect(gitProgram({ PATH }, "win32")).toBe(win32.join(folder, "git.exe"));
  expect(gitProgram({ PATH: "" }, "linux")).toBe("git");
});
