/*
 * Exercises reading, writing, locking and locating state files with real files, sockets and child
 * processes. The fixture is bundled once into `programs`, so that forked workers can use the same
 * modules as separate processes. Each test gets a fresh folder that is also the store root,
 * English messages, and a log that goes to `logged`; these settings are undone afterwards. Module
 * state such as idle lock threads and cached reads carries over from one test to the next, so no
 * test may leave a lock held.
 */
import { type ChildProcess, fork, spawn, spawnSync } from "node:child_process";
import { randomUUID } from "node:crypto";
import { once } from "node:events";
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from "node:fs";
import { createServer, type Server } from "node:net";
import { devNull, tmpdir } from "node:os";
import { join } from "node:path";
import type { Worker } from "node:worker_threads";
import { build } from "esbuild";
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, test, vi } from "vitest";
import { buildConstants } from "../../../scripts/brand.mjs";
import { setLanguage } from "../../shared/language/ui-language.ts";
import { setLogSink } from "../diagnostics/log.ts";
import { temporaryFolder } from "../files/temporary-folder.fixture.ts";
import { acquireJsonLock, jsonLockPorts, lockPlaces, withJsonFileLock } from "./file-lock.ts";
import { MAX_JSON_FILE_BYTES, readJson, readJsonResult, writeJson } from "./json-file.ts";
import { acquirePlace, type LockPlace, PLACE_UNAVAILABLE, releasePlace } from "./lock-broker.ts";
import { registryFile } from "./retired-registry.ts";
import { removeUnfinishedWrites, storeRoot } from "./state-directory.ts";

let folder: string;
let file: string;
let logged: string[];

let programs: string;

beforeAll(async () => {
  programs = mkdtempSync(join(tmpdir(), "state-worker-"));
  // esbuild resolves the entry point from the working directory, so the tests have to start in the
  // root of the repository.
  await build({
    entryPoints: ["src/host/state/state.fixture.ts"],
    outfile: join(programs, "worker.mjs"),
    bundle: true,
    platform: "node",
    format: "esm",
    define: buildConstants(),
  });
});
afterAll(() => rmSync(programs, { recursive: true }));

beforeEach(() => {
  folder = temporaryFolder();
  file = join(folder, "state.json");
  // The variable is read again at every call of `storeRoot`, so this works although the modules
  // are already loaded.
  vi.stubEnv("VORQ_STORE_ROOT", folder);
  setLanguage("en");
  logged = [];
  setLogSink((scope, ...parts) => logged.push([scope, ...parts].join(" ")));
});

afterEach(() => {
  vi.unstubAllEnvs();
  setLanguage("pt-BR");
  setLogSink();
});

describe("reading", () => {
  // The escaped key becomes `__proto__` only when the JSON is parsed, so a search of the raw text
  // would miss it. The long text has the limit less one letters plus two quotes: 4194305 bytes,
  // one too many.
  test.each([
    ["malformed", "{", /JSON/],
    ["a forbidden key deep inside", '{"a":[{"constructor":1}]}', /^Forbidden JSON key: constructor\.$/],
    ["a forbidden key in escapes", '{"a":{"\\u005f_proto__":1}}', /^Forbidden JSON key: __proto__\.$/],
    [
      "over the limit",
      `"${"a".repeat(MAX_JSON_FILE_BYTES - 1)}"`,
      /^JSON size exceeds the 4194304-byte limit\.$/,
    ],
  ])("%s is corrupt and stays as it is", (_, text, message) => {
    writeFileSync(file, text);
    expect(readJsonResult(file)).toEqual({ status: "corrupt", error: expect.stringMatching(message) });
    expect(readFileSync(file, "utf8")).toBe(text);
  });

  test("a file of exactly the limit, none at all, and something else in its place", () => {
    // Two quotes and the limit less two letters make exactly 4194304 bytes, and only a larger size
    // is refused.
    writeFileSync(file, `"${"a".repeat(MAX_JSON_FILE_BYTES - 2)}"`);
    expect(readJsonResult(file).status).toBe("ok");
    expect(readJsonResult(join(folder, "none"))).toEqual({ status: "missing" });
    // A link in a project may lead to "/dev/zero", which would fill the memory.
    for (const other of [folder, devNull]) {
      const error = "It is not a regular file.";
      expect(readJsonResult(other)).toEqual({ status: "corrupt", error });
    }
  });

  test("a file that an editor began with a byte order mark", () => {
    // `JSON.parse` rejects this mark, so the read succeeds only because it is cut off first.
    writeFileSync(file, '\uFEFF{"a":1}');
    expect(readJson(file)).toEqual({ a: 1 });
  });

  test("every change is seen, however fast changes of the same length follow each other", () => {
    // From 100 to 249 the number has three digits, so the size never changes and a file's stamp
    // can differ only in inode and time. A small file that was just written isn't cached yet, and
    // `writeJson` forgets the earlier read.
    for (let count = 100; count < 250; count++) {
      expect(writeJson(file, { count })).toBe(true);
      expect(readJson(file)).toEqual({ count });
    }
  });
});

describe("writing", () => {
  test("a private file of indented text, whatever the mask", () => {
    // A mask of zero takes no rights away, so the modes checked below must come from the code
    // itself. The mask belongs to the whole process and has to be put back even if an expectation
    // fails.
    const mask = process.umask(0);
    try {
      const inner = join(folder, "inner", "state.json");
      expect(writeJson(inner, { a: [1] })).toBe(true);
      expect(readFileSync(inner, "utf8")).toBe('{\n  "a": [\n    1\n  ]\n}\n');
      if (process.platform !== "win32") {
        expect(statSync(inner).mode & 0o777).toBe(0o600);
        expect(statSync(join(folder, "inner")).mode & 0o777).toBe(0o700);
      }
    } finally {
      process.umask(mask);
    }
  });

  test("with an expected version only when the file still has it", () => {
    expect(writeJson(file, 1, null)).toBe(true);
    // Null stands for "no usable file", which the first write has just ended.
    expect(writeJson(file, 2, null)).toBe(false);
    const read = readJsonResult(file);
    if (read.status !== "ok") throw new Error(read.status);
    expect(writeJson(file, 3, read.version)).toBe(true);
    // The same version is stale now, since the write of 3 changed the text and so its hash.
    expect(writeJson(file, 4, read.version)).toBe(false);
    expect(readJson(file)).toBe(3);
    expect(readdirSync(folder)).toEqual(["state.json"]);
  });

  test.each([
    ["too long", "a".repeat(MAX_JSON_FILE_BYTES), "JSON size"],
    ["with a forbidden key", { a: { prototype: 1 } }, "Forbidden JSON key: prototype."],
    ["that is no JSON value", undefined, "No JSON value"],
  ])("a value %s, which no reader would accept, leaves the old file", (_, value, message) => {
    // Here the forbidden word stands after an escaped quote, in a key and in a value. The check
    // for forbidden keys must let both pass: a refusal would add a second entry to `logged`.
    writeJson(file, { 'a"constructor': '"constructor":' });
    expect(writeJson(file, value)).toBe(false);
    expect(readJson(file)).toEqual({ 'a"constructor': '"constructor":' });
    expect(logged).toEqual([expect.stringContaining(`store falha ao gravar ${file} - ${message}`)]);
  });

  test("a failed write leaves nothing behind", () => {
    // A folder where the file belongs makes the write fail. The listing then shows that no
    // temporary file stayed beside it.
    mkdirSync(file);
    expect(writeJson(file, 1)).toBe(false);
    expect(readdirSync(folder)).toEqual(["state.json"]);
  });

  test("a process killed while it writes leaves a whole file", async () => {
    for (let round = 0; round < 3; round++) {
      const writer = startWorker("rewrite", file);
      // The worker reports after its first write, so there is a whole file however early it is
      // killed. The kills come 5, 14 and 23 ms later, to hit different moments of a write.
      await new Promise((done) => writer.once("message", done));
      await new Promise((done) => setTimeout(done, 5 + round * 9));
      await stop(writer);
      const value = readJson(file) as { round: number; filling: string[] };
      // A mixture of two rounds would not match its own number, and a cut file would be read as
      // null.
      expect(value.filling).toEqual(Array(2000).fill(`round ${value.round}`));
    }
  });
});

describe("locks", () => {
  test("the ports of a file", () => {
    // Processes find each other's locks only if they compute the same ports, so these are fixed
    // numbers. The first is 32768 + 7177. The next step gives 7177 + 2039 = 9216, which wraps at
    // 8192 to 1024, hence 33792.
    expect(jsonLockPorts("/home/dev/.vorq-code/settings.json")).toEqual([
      39945, 33792, 35831, 37870, 39909, 33756, 35795, 37834,
    ]);
  });

  test("eight processes that count in one file lose nothing", async () => {
    // Every worker reads, adds one and writes under one lock, 15 times. If two of them overlapped,
    // an increase would be lost and the sum would stay below 120.
    const counters = Array.from({ length: 8 }, () => startWorker("count", file));
    await Promise.all(counters.map((child) => new Promise((done) => child.once("exit", done))));
    expect(readJson(file)).toEqual({ count: 8 * 15 });
  });

  test("locks nest, and each ends with its operation", async () => {
    const [place = ""] = lockPlaces(file);
    const other = join(folder, "other.json");
    // The inner lock of `file` and the one that `writeJson` takes for `other` are already held by
    // this process, so they run at once. Without that, the blocked thread would wait for its own
    // broker until the time-out.
    const result = withJsonFileLock(file, () =>
      withJsonFileLock(other, () => withJsonFileLock(file, () => writeJson(other, 1))),
    );
    expect(result).toBe(true);
    expect(() =>
      withJsonFileLock(file, () => {
        throw new Error("mine");
      }),
    ).toThrow("mine");
    // Listening succeeds only if the place is free, which shows that the operation that threw also
    // released its lock.
    const server = await listen(place);
    server.close();
    // @ts-expect-error: an operation that goes on after it returned would run without the lock
    withJsonFileLock(file, async () => {});
  });

  test.runIf(process.platform === "linux")(
    "a file has a name of its own, and ports where there are none",
    () => {
      const [name, ...others] = lockPlaces(file);
      expect([others, lockPlaces(join(folder, "other.json"))]).not.toContainEqual([name]);
      expect(lockPlaces(file, "win32")).toEqual([expect.stringMatching(/^\\\\\.\\pipe\\[0-9a-f]{64}$/)]);
      expect(lockPlaces(file, "darwin")).toEqual(jsonLockPorts(file));
      // The replaced function refuses every place, so the loop runs out of them without waiting
      // for a time-out.
      expect(() => acquireJsonLock(file, () => PLACE_UNAVAILABLE)).toThrow(`Couldn't reserve ${file}.`);
    },
  );

  test.each(["0.0.0.0", "::"])("an ordinary server on %s blocks nothing", async (host) => {
    const server = createServer();
    // Another program may use the port of a file, so try several names.
    for (let count = 0; !server.listening; count++) {
      file = join(folder, `${count}.json`);
      server.listen(jsonLockPorts(file)[0], host);
      // A taken port rejects here; the loop then tries the ports of the next file name.
      await once(server, "listening").catch(() => {});
    }
    expect(writeJson(file, 1)).toBe(true);
    await new Promise((done) => server.close(done));
  });

  test("a thread that is slow to let go fails nobody", async () => {
    const lock = acquireJsonLock(file);
    if (lock === "shared") throw new Error("The lock is not free.");
    // Ending the thread also closes its socket, but the cell still says that the lock is held. The
    // release request therefore gets no answer in 20 ms, while the next lock finds the place free.
    await lock.broker.terminate();
    expect(releasePlace(lock.cell, 20)).toBe(false);
    expect(withJsonFileLock(file, () => "next")).toBe("next");
  });

  test("a place that stays taken fails the lock, and the next one works", async () => {
    const [place = ""] = lockPlaces(file);
    const server = await listen(place);
    // Ignores the time-out that it is offered, so every try lasts about 50 ms instead of seconds.
    const impatient = (broker: Worker, wanted: LockPlace) => acquirePlace(broker, wanted, 50);
    expect(() => acquireJsonLock(file, impatient)).toThrow("Timed out waiting for the file.");
    await new Promise((done) => server.close(done));
    expect(writeJson(file, 1)).toBe(true);
  });

  test("another user's program that keeps the names of locks stops nobody", async ({ skip }) => {
    const asOther = { uid: 65534, gid: 65534, cwd: "/" };
    // Starting a program under another user id needs special rights; this harmless run finds out
    // whether we have them.
    const canBeOther = spawnSync(process.execPath, ["--version"], asOther).status === 0;
    skip(process.platform !== "linux" || !canBeOther, "only the administrator can be somebody else");
    const [place = ""] = lockPlaces(file);
    // An argument can't contain a zero byte, so the name is passed without its first character and
    // the script puts it back. It prints only once it listens, which is what the test waits for.
    const squatting = `require("net").createServer().listen("\\0" + process.argv[1], () => console.log("taken"))`;
    const other = spawn(process.execPath, ["-e", squatting, String(place).slice(1)], asOther);
    try {
      await once(other.stdout, "data");
      const impatient = (broker: Worker, wanted: LockPlace) => acquirePlace(broker, wanted, 50);
      // This also marks the module as disturbed for the rest of the run, so later locks, such as
      // the one in the next write, first wait only 250 ms.
      expect(acquireJsonLock(file, impatient)).toBe("shared");
      expect(writeJson(file, 1)).toBe(true);
    } finally {
      await stop(other);
    }
  });
});

describe("places", () => {
  test.each([
    ["  ~/state ", "state"],
    ["~", "."],
  ])("the state directory for %j", (wanted, place) => {
    const home = join(folder, "home");
    // Node.js takes the home folder from `HOME` on POSIX systems and from `USERPROFILE` on
    // Windows.
    vi.stubEnv("HOME", home);
    vi.stubEnv("USERPROFILE", home);
    vi.stubEnv("VORQ_STORE_ROOT", wanted);
    expect(storeRoot()).toBe(join(home, place));
  });

  test("an earlier registry is taken over once, and a corrupt one is kept", () => {
    const retired = join(folder, "opencode-sessions.json");
    writeFileSync(retired, "{");
    expect(existsSync(registryFile())).toBe(false);
    expect(logged).toEqual([expect.stringContaining("store falha ao migrar o registro de sessões:")]);

    writeFileSync(retired, '{"one":{"harness":"omp","title":"a"},"two":{"harness":"other"},"three":7}');
    // The failed attempt created no new file, so this call tries again. Only the "omp" entry is
    // taken over, without its `harness`; the other harness and the bare number are dropped.
    expect(readJson(registryFile())).toEqual({ one: { title: "a" } });
    expect(existsSync(retired)).toBe(false);
  });
});

function startWorker(task: "count" | "rewrite", target: string): ChildProcess {
  // Without the empty `execArgv`, the child would inherit the loader flags of the test runner.
  return fork(join(programs, "worker.mjs"), [task, target], { execArgv: [] });
}

/**
 * Listens for the exit before the signal is sent, so that it can't be missed. The child must still
 * be running: for one that has already ended this would wait forever.
 */
async function stop(child: ChildProcess): Promise<void> {
  const ended = new Promise((done) => child.once("exit", done));
  child.kill("SIGKILL");
  await ended;
}

/**
 * Takes a place as a broker does, but fails at once when it is in use instead of trying again.
 */
async function listen(place: LockPlace): Promise<Server> {
  const server = createServer();
  await new Promise<void>((done, fail) => {
    server.once("error", fail);
    const where = typeof place === "string" ? { path: place } : { host: "127.0.0.1", port: place };
    server.listen({ ...where, exclusive: true }, done);
  });
  return server;
}

test("what a killed process had begun to write is removed, and nothing that one still writes", () => {
  const begun = (processId: number) => `.a.json.${processId}.${randomUUID()}.tmp`;
  // The first id is far above those that Linux gives out, so no process has it; the second is the
  // running test itself.
  const [dead, own] = [begun(999_999_999), begun(process.pid)];
  mkdirSync(join(folder, "turns"));
  for (const name of [dead, own, "mine.tmp", `turns/${dead}`]) writeFileSync(join(folder, name), "");
  removeUnfinishedWrites();
  // The dead process's file is gone from the root and from the folder below it. "mine.tmp" stays
  // since its name holds no process id.
  expect(readdirSync(folder, { recursive: true }).sort()).toEqual([own, "mine.tmp", "turns"].sort());
});
