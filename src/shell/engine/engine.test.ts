/*
 * Checks the engine's parts one at a time: the file server, the profile folders, the connection,
 * the keeper that restarts browsers, the search for an installed one, and the reasons a start
 * fails with. Before each test `folder` becomes a new temporary directory, which serves in turn as
 * site, profile parent, home of the fake programs on PATH and user data. Piped streams, a
 * hand-made engine and tiny scripts stand in for a running browser. Much of what is tested depends
 * on order, such as which process takes a profile first or how many starts came before.
 */
import { once } from "node:events";
import { mkdirSync, mkdtempSync, readFileSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { request } from "node:http";
import { createServer } from "node:net";
import { hostname, tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { PassThrough } from "node:stream";
import { afterEach, beforeEach, describe, expect, it, onTestFinished, vi } from "vitest";
import { startShell } from "../shell.ts";
import { ShellStartError } from "../start-error.ts";
import { pause } from "../waiting.ts";
import { BrowserKeeper } from "./browser-keeper.ts";
import { findBrowser, snapFolder } from "./browser-process.ts";
import { Connection } from "./connection.ts";
import type { Engine } from "./engine.ts";
import { serveFiles } from "./file-server.ts";
import { AlreadyRunning, takeProfile, writePreferences } from "./profile.ts";

let folder: string;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "shell-"));
});

afterEach(() => rmSync(folder, { recursive: true, force: true }));

describe("the file server", () => {
  it("gives files of the site that is asked by name, and nothing else", async () => {
    mkdirSync(join(folder, "page"));
    writeFileSync(join(folder, "page/index.html"), "the page");
    // Lies beside the served folder and not in it, so only a path that climbs out could reach it.
    writeFileSync(join(folder, "secret"), "secret");
    const fixed = { type: "text/plain", body: "fixed" };
    const server = await serveFiles({
      "page.localhost": { files: { "/fixed": fixed }, folder: join(folder, "page") },
    });
    const ask = (path: string, host = "page.localhost", method = "GET", from = "same-origin") =>
      new Promise<string>((resolve) => {
        const headers = { host, "sec-fetch-site": from };
        const options = { port: server.port, host: "127.0.0.1", path, method, headers };
        request(options, (reply) => {
          // A reply without a body leaves just the code, as in "404", while one with a body gives
          // "200 fixed".
          let text = `${reply.statusCode}`;
          reply.on("data", (data) => {
            text += ` ${data}`;
          });
          reply.on("end", () => resolve(text));
        }).end();
      });
    // The answers keep this order, whichever arrives first. Parsing the address turns "/../secret"
    // into "/secret", which the page folder lacks. The encoded form survives parsing, becomes
    // "/../secret" when decoded, and is then normalized to the same missing file. A lone "%" can't
    // be decoded, which gives 400.
    const answers = await Promise.all([
      ask("/"),
      ask("/index.html?window=2", "page.localhost:80"),
      ask("/fixed"),
      ask("/missing"),
      ask("/../secret"),
      ask("/%2e%2e%2fsecret"),
      ask("/%"),
      ask("/", "other.example"),
      ask("/", "page.localhost", "POST"),
      ask("/", "page.localhost", "GET", "cross-site"),
    ]);
    server.close();
    expect(answers).toEqual([
      "200 the page",
      "200 the page",
      "200 fixed",
      "404",
      "404",
      "404",
      "400",
      "403",
      "405",
      "403",
    ]);
  });
});

describe("the browser's profile", () => {
  it("belongs to one process at a time", async () => {
    const first = await takeProfile(folder);
    // The handler's answer decides what a second start gets: false sends it on to the next
    // numbered folder, true makes it fail with AlreadyRunning.
    first.onSecondStart(() => false);
    const second = await takeProfile(folder);
    expect([first.folder, second.folder]).toEqual([join(folder, "1"), join(folder, "2")]);
    first.release();
    // Tried repeatedly, since the folder may not be free at the moment `release` returns.
    await vi.waitFor(async () => {
      const next = await takeProfile(folder);
      // Released before the check, so that an attempt that got another folder doesn't keep it
      // during the next one.
      next.release();
      expect(next.folder).toBe(first.folder);
    });
    second.release();
  });

  it("leaves a second start to the process that is starting, or went on without a window", async () => {
    const first = await takeProfile(folder);
    // No handler is set yet, which counts as still starting, so the second start is refused and
    // gets no folder of its own.
    await expect(takeProfile(folder)).rejects.toThrow(AlreadyRunning);
    let hasWindow = false;
    first.onSecondStart(() => !hasWindow);
    await expect(takeProfile(folder)).rejects.toThrow(AlreadyRunning);
    hasWindow = true;
    const second = await takeProfile(folder);
    expect(second.folder).toBe(join(folder, "2"));
    for (const profile of [first, second]) profile.release();
  });

  it("is there although another user's program keeps the name of its lock, but not while a browser has it", async () => {
    const squatter = await takeProfile(folder);
    // With this second argument the lock that `squatter` holds no longer stands in the way, and
    // both get folder "1".
    const first = await takeProfile(folder, () => true);
    expect(first.folder).toBe(squatter.folder);
    const browser = createServer().listen(join(folder, "socket"));
    await once(browser, "listening");
    // The link leads to a socket that answers, which is why the server must be listening first.
    // This alone turns the next start away to folder "2".
    symlinkSync(join(folder, "socket"), join(first.folder, "SingletonSocket"));
    const second = await takeProfile(folder, () => true);
    expect(second.folder).toBe(join(folder, "2"));
    browser.close();
    for (const profile of [squatter, first, second]) profile.release();
  });

  it("is still there after a crash and a new name of the computer, but not while another computer has it", async () => {
    const take = async () => {
      const profile = await takeProfile(folder);
      profile.release();
      return profile.folder;
    };
    const first = await take();
    // The link's target has the form of a computer's name and a process number, and needn't exist
    // as a file.
    symlinkSync("oldname-4242", join(first, "SingletonLock"));
    await vi.waitFor(async () => expect(await take()).toBe(first));
    // Another browser may have the number of the one that crashed, so that lock makes room for the next, too.
    symlinkSync(`${hostname()}-${process.pid}`, join(first, "SingletonLock"));
    await vi.waitFor(async () => expect(await take()).toBe(first));
    // Creating a link fails if its name is taken, so getting past this line also shows that the
    // last take removed the old lock.
    symlinkSync("other-4242", join(first, "SingletonLock"));
    // This makes the difference from "oldname-4242" above: a foreign name in the lock is ignored
    // until the folder's "machine" file differs, too.
    writeFileSync(join(first, "machine"), "another");
    expect(await take()).toBe(join(folder, "2"));
  });

  it("takes settings in beside what the browser wrote, and out of a damaged file", () => {
    const file = join(folder, "Default/Preferences");
    // Also creates the folder "Default", without which writing the file below would fail.
    writePreferences(folder, { spellcheck: { dictionaries: ["pt-BR"] } });
    writeFileSync(
      file,
      JSON.stringify({ spellcheck: { custom: 1, dictionaries: ["en-US"] }, other: { kept: true } }),
    );
    // Objects are merged key by key, but a list is replaced whole: "en-US" goes, while `custom`
    // and `other` stay.
    writePreferences(folder, { spellcheck: { dictionaries: [] } });
    const expected = { spellcheck: { custom: 1, dictionaries: [] }, other: { kept: true } };
    expect(JSON.parse(readFileSync(file, "utf8"))).toEqual(expected);
    writeFileSync(file, "{");
    writePreferences(folder, { spellcheck: { dictionaries: [] } });
    expect(JSON.parse(readFileSync(file, "utf8"))).toEqual({ spellcheck: { dictionaries: [] } });
  });
});

it("joins messages that come in pieces, and leaves no call waiting when the browser goes", async () => {
  const toBrowser = new PassThrough();
  const fromBrowser = new PassThrough();
  const connection = new Connection(toBrowser, fromBrowser);
  const seen = vi.fn();
  connection.browser.on("Target.targetCreated", seen);
  // Calls are numbered from 1 as they are sent, so the reply with id 1 settles this one and the
  // next stays open.
  const version = connection.browser.send("Browser.getVersion");
  const lost = connection.browser.send("Target.getTargets");
  const event = JSON.stringify({ method: "Target.targetCreated", params: { text: "çã" } });
  const bytes = Buffer.from(`${event}\0${JSON.stringify({ id: 1, result: { product: "x" } })}\0`);
  // Each message ends with a zero byte. Single bytes also split "ç" and "ã", which take two bytes
  // each in UTF-8, so decoding piece by piece would garble them.
  for (const byte of bytes) fromBrowser.write(Buffer.from([byte]));
  expect(await version).toEqual({ product: "x" });
  expect(seen).toHaveBeenCalledExactlyOnceWith({ text: "çã" });
  // Must fail the call that still waits as well as one that is sent afterwards.
  fromBrowser.destroy();
  await expect(lost).rejects.toThrow("gone");
  await expect(connection.browser.send("Browser.getVersion")).rejects.toThrow("gone");
});

// Each row has a title, the milliseconds a start takes, and one entry per expected start: the time
// until its window is ready, or null for a browser that ends.
it.each([
  ["a browser that ends at once, as while the last one is still closing, is started again", 0, [null, 100]],
  ["a window that hangs gives way to the next browser's, which gets a minute", 0, [1e9, 50_000]],
  ["a computer on which the browser starts slowly gets more time for the first window", 3000, [25_000]],
])("%s", async (_, startsIn, windows) => {
  // Has to come before the keeper is created, so that its time limits run on the simulated clock.
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  /** A browser whose window is ready after a while. */
  const engine = (after: number) => {
    let hear = (_: object) => {};
    const session = {
      on: (event: string, listener: typeof hear) => {
        if (event === "Runtime.bindingCalled") hear = listener;
      },
      tell: () => {},
      onEnd: () => {},
      send: async () => ({ result: { value: true } }),
    };
    return {
      openWindow: async () => {
        // `hear` is looked up when the timer fires, so a listener added after the window was
        // returned still gets the message.
        setTimeout(() => hear({ name: "toShell", payload: '[["ready"]]' }), after);
        return { targetId: "window", session };
      },
      browser: session,
      targets: { onGone() {} },
      connection: { closed: new Promise(() => {}) },
      kill: vi.fn(),
    } as unknown as Engine;
  };
  const start = vi.fn(async () => {
    await pause(startsIn);
    // The current call is already counted, so the first start reads entry 0. A start beyond the
    // list finds undefined and fails like null.
    const after = windows[start.mock.calls.length - 1];
    if (typeof after !== "number") throw new Error("The browser ended.");
    return engine(after);
  });
  const events = { frame: async () => {}, lost() {}, returned() {}, gaveUp() {} };
  const { started } = new BrowserKeeper(start, events);
  // In the second row the replacement needs 50 seconds, so the hanging window must be given up
  // within about 11. In the third, 3 and 25 seconds fit into a single start.
  await vi.advanceTimersByTimeAsync(61_000);
  await started;
  expect(start).toHaveBeenCalledTimes(windows.length);
});

it("reads no page's log unless somebody listens", async () => {
  const fromBrowser = new PassThrough();
  const session = new Connection(new PassThrough(), fromBrowser).session("one");
  const heard = vi.fn();
  const parse = vi.spyOn(JSON, "parse");
  const log = async () => {
    fromBrowser.write('{"method":"Runtime.consoleAPICalled","params":{},"sessionId":"one"}\0');
    // Gives the stream a turn to deliver what was written before anything is checked.
    await new Promise(setImmediate);
  };
  await log();
  expect(parse).not.toHaveBeenCalled();
  session.on("Runtime.consoleAPICalled", heard);
  await log();
  expect(heard).toHaveBeenCalledTimes(1);
  // The spy sits on the global JSON object, which later tests use.
  parse.mockRestore();
});

it("finds a browser that goes by the name of its channel, rather than one from a snap", () => {
  writeFileSync(join(folder, "snap"), "", { mode: 0o755 });
  symlinkSync(join(folder, "snap"), join(folder, "chromium"));
  writeFileSync(join(folder, "chromium-browser"), '#!/bin/sh\nexec /snap/bin/chromium "$@"\n', {
    mode: 0o755,
  });
  // Nothing else is on the PATH yet, so a snap is still better than no browser.
  expect(findBrowser({ PATH: folder })).toBe(join(folder, "chromium"));
  // A browser installed as a snap can't write anywhere else in the home folder.
  for (const name of ["chromium", "chromium-browser"]) {
    expect(snapFolder(join(folder, name), { HOME: "/home/ana" })).toBe("/home/ana/snap/chromium/common");
  }
  const program = join(folder, "google-chrome-stable");
  // A link to Node's own executable, so a real program that has nothing to do with a snap.
  symlinkSync(process.execPath, program);
  expect(findBrowser({ PATH: folder })).toBe(program);
  expect(snapFolder(program, {})).toBeUndefined();
});

it.each([
  ["darwin", "HOME", "Applications/Chromium.app/Contents/MacOS/Chromium"],
  ["win32", "ProgramFiles(x86)", "Microsoft/Edge/Application/msedge.exe"],
])("finds the browser where %s has it", (platform, variable, path) => {
  const program = join(folder, path);
  mkdirSync(dirname(program), { recursive: true });
  writeFileSync(program, "", { mode: 0o755 });
  // The platform is passed in, so both rows run on any system, and the empty PATH leaves only the
  // usual place below the variable's folder.
  expect(findBrowser({ PATH: "", [variable]: folder }, platform)).toBe(program);
});

it.runIf(process.platform === "linux")("says why no window can be opened", async () => {
  // Gives the kind of a ShellStartError, or false for any other error, which would match none of
  // the expectations.
  const start = (environment: NodeJS.ProcessEnv) =>
    startShell({
      name: "",
      version: "",
      packaged: false,
      folders: { userData: folder, resources: "", program: "" },
      pageFolder: folder,
      icon: "",
      language: () => "en",
      environment,
    })
      .then((shell) => shell.started)
      .catch((error) => error instanceof ShellStartError && error.kind);
  const program = join(folder, "chromium");
  writeFileSync(program, "#!/bin/sh\nexit 3\n", { mode: 0o755 });
  // Each call gets one obstacle further: no program is found, then no display is named, and at
  // last the script runs but ends at once with code 3.
  expect(await start({ PATH: "" })).toBe("no-browser");
  expect(await start({ PATH: folder })).toBe("no-display");
  expect(await start({ PATH: folder, DISPLAY: ":0" })).toBe("browser-failed");
});
