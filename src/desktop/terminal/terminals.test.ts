/*
 * Runs real programs in pseudo-terminals behind a fake shell and page, and checks what the page is
 * told. The function open builds the subsystem and returns helpers: spawn asks for a terminal, say
 * posts a message about one, and read gathers all that the page has received so far. Programs are
 * chosen through SHELL, which is read at each spawn, so a test may change it midway. What open has
 * built is disposed of after each test.
 */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { homedir, tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import type { TerminalSpawned } from "../../shared/protocol/page-bridge-api.ts";
import { createFakeShell, type FakePage } from "../../shell/fake-shell.ts";
import type { RemoteTerminals } from "./remote-terminal.ts";
import { terminals } from "./terminals.ts";

const folder = mkdtempSync(join(tmpdir(), "terminals-"));
const REMOTE = `vorq-remote://${"a".repeat(32)}`;
/**
 * Emptied by splice while it is worked through, so no subsystem is disposed of twice.
 */
const ends: (() => unknown)[] = [];

beforeEach(() => vi.stubEnv("SHELL", "/bin/sh"));
afterEach(async () => {
  vi.unstubAllEnvs();
  for (const end of ends.splice(0)) await end();
});
afterAll(() => rmSync(folder, { recursive: true, force: true }));

function open(remoteShells?: RemoteTerminals) {
  const shell = createFakeShell();
  const window = shell.openWindow({ url: "", bridge: "", bounds: { width: 1, height: 1 } });
  // The first window stays the main one, so any page opened later is a stranger to the subsystem.
  const host = terminals({ shell, mainWindow: () => window }, remoteShells);
  ends.push(() => host.dispose?.());
  const { page } = window;
  let bytes = "";
  const read = () => {
    // Each message is taken out once and its letters, one for each byte, are joined. Decoding
    // waits until the end, because a piece may stop in the middle of a character such as "ç". An
    // exit with code 3 is added as "[3]".
    for (const { value } of page.sent.splice(0)) {
      const { data, exitCode } = value as { data: string; exitCode?: number };
      bytes += exitCode === undefined ? data : `[${exitCode}]`;
    }
    return Buffer.from(bytes, "latin1").toString();
  };
  const spawn = (request: object = {}, from: FakePage = page) =>
    from.request("vorq:terminal/spawn", {
      cols: 80,
      rows: 24,
      cwd: folder,
      ...request,
    }) as Promise<TerminalSpawned>;
  const say = (name: string, message: object, from: FakePage = page) =>
    from.post(`vorq:terminal/${name}`, message);
  return { shell, page, host, read, spawn, say };
}

test("a shell runs in the wanted folder or at home, as wide as it is told", async () => {
  const { spawn, say, read } = open();
  // 90.8 columns are cut to 90 and accepted.
  const { id, ...told } = await spawn({ cols: 90.8 });
  expect(told).toMatchObject({ shell: "/bin/sh", cwd: folder });
  // 0 columns is out of range, so this message changes nothing; the next one sets the size that
  // stty prints, rows first.
  say("resize", { id, cols: 0, rows: 5 });
  say("resize", { id, cols: 101, rows: 30 });
  say("write", { id, data: "pwd; stty size; echo $TERM; exit 3\r" });
  await vi.waitFor(() => expect(read()).toMatch(/\[3\]$/));
  expect(read()).toContain(`${folder}\r\n30 101\r\nxterm-256color`);
  expect(await spawn({ cwd: join(folder, "gone") })).toMatchObject({ cwd: homedir() });
  vi.stubEnv("SHELL", join(folder, "gone"));
  expect((await spawn()).shell).toMatch(/^\/bin\/z?sh$/);
  // Below 1, above 1000 and not a number: each is refused before a program starts.
  expect(await Promise.all([spawn({ cols: 0 }), spawn({ rows: 1001 }), spawn({ cols: "80" })])).toEqual([
    null,
    null,
    null,
  ]);
});

test("a program that prints for ever waits for whoever draws it", async () => {
  const { spawn, say, read } = open();
  const { id } = await spawn();
  say("write", { id, data: "yes linha\r" });
  // Gives the length once two looks in a row find the same one. The first look always fails, since
  // it compares with -1.
  const standsStill = async () => {
    let length = -1;
    await vi.waitFor(
      () => {
        const before = length;
        length = read().length;
        expect(length).toBe(before);
      },
      { interval: 150, timeout: 5000 },
    );
    return length;
  };
  const held = await standsStill();
  // Nothing has been acknowledged, so output stops once more than 524,288 bytes are undrawn.
  expect(held).toBeGreaterThan(524_288);
  // How much more arrives before the program is held depends on the machine.
  expect(held).toBeLessThan(1_500_000);
  // Leaves 200,000 bytes undrawn, still above the 131,072 at which output goes on.
  say("ack", { id, bytes: held - 200_000 });
  expect(await standsStill()).toBe(held);
  // Now 100,000 are undrawn, so output goes on until the limit is passed again, which takes over
  // 424,288 bytes more.
  say("ack", { id, bytes: 100_000 });
  expect(await standsStill()).toBeGreaterThan(held + 400_000);
});

test("what a program printed before its end arrives, though nobody draws it", async () => {
  const printer = join(folder, "printer");
  // Slightly more than the limit at which the program is paused; it must end all the same.
  const lines = Array.from({ length: 30_050 }, (_, line) => `linha ${line} ação`);
  writeFileSync(`${printer}.txt`, lines.join("\n"));
  // With exec, cat takes the place of the script's shell, so its end is the end of the terminal's
  // program.
  writeFileSync(printer, `#!/bin/sh\nexec cat ${printer}.txt\n`, { mode: 0o755 });
  vi.stubEnv("SHELL", printer);
  const { spawn, read } = open();
  await spawn();
  await vi.waitFor(() => expect(read().slice(-3)).toBe("[0]"));
  // Comparing to a boolean keeps a failure from printing two texts of over half a million
  // characters.
  expect(read() === `${lines.join("\r\n")}[0]`).toBe(true);
});

test("what a program printed last arrives also when this process has no time to read it", async () => {
  const printer = join(folder, "printer");
  writeFileSync(`${printer}.txt`, "x".repeat(20_000));
  writeFileSync(printer, `#!/bin/sh\nexec cat ${printer}.txt\n`, { mode: 0o755 });
  vi.stubEnv("SHELL", printer);
  const { spawn, read } = open();
  await spawn();
  // Blocks this process for 250 ms at a time, as nothing ever wakes the wait. So cat can end while
  // its output is still unread.
  const busy = setInterval(() => Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 250), 1);
  onTestFinished(() => clearInterval(busy));
  await vi.waitFor(() => expect(read().slice(-3)).toBe("[0]"));
  // 20,000 letters and the three of "[0]".
  expect(read()).toHaveLength(20_003);
});

test("terminals obey the document that opened them, and go with it", async () => {
  const { shell, page, host, spawn, say, read } = open();
  const { id, pid } = await spawn();
  const other = shell.openWindow({ url: "", bridge: "", bounds: { width: 1, height: 1 } }).page;
  // The id is right but the page is not its owner, so the terminal must live on to answer below.
  say("kill", { id }, other);
  expect(await spawn({}, other)).toBeNull();
  // The terminal echoes what is typed, so only the sum worked out by the shell can give "vi2vo".
  say("write", { id, data: "echo vi$((1+1))vo\r" });
  await vi.waitFor(() => expect(read()).toContain("vi2vo"));

  // One terminal is open already, so eleven of these twelve reach the limit of twelve for a page.
  const more = await Promise.all(Array.from({ length: 12 }, () => spawn()));
  expect(more.filter(Boolean)).toHaveLength(11);
  // The page leaves while this start is still under way, so its document is gone when the start
  // would finish.
  const late = spawn();
  host.leave?.(page);
  expect(await late).toBeNull();
  // Signal 0 only asks whether the process exists, and throws once it does not.
  await vi.waitFor(() => expect(() => process.kill(pid, 0)).toThrow());
  expect(await spawn()).toMatchObject({ cwd: folder });
});

test("a shell on another machine ends with the connection, and cleans up there once", async () => {
  const cleanUp = vi.fn(async () => {});
  let disconnect = (_workspaceId: string) => {};
  const remote = { workspaceId: "w1", label: "ana@estufa", root: "/srv" };
  // Without words cat waits for input, so here it ends only by being killed.
  const command = { program: "/bin/cat", words: [], folder, environment: {} };
  const { spawn, read } = open({
    open: async () => ({ ...command, remote, cleanUp }),
    onDisconnect(listener) {
      disconnect = listener;
      return () => {};
    },
  });
  expect(await spawn({ cwd: REMOTE })).toMatchObject({ cwd: REMOTE, remote });
  disconnect("w2");
  expect(cleanUp).not.toHaveBeenCalled();
  disconnect("w1");
  await vi.waitFor(() => expect(read()).toContain("[0]"));
  // Both the kill and the program's end ask for the clean-up; only the first may run it.
  expect(cleanUp).toHaveBeenCalledTimes(1);
});
