import { randomBytes } from "node:crypto";
import { existsSync, mkdtempSync, readFileSync, readlinkSync, rmSync, writeFileSync } from "node:fs";
import { createServer, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { delimiter, join } from "node:path";
import type { Page as DrivenPage } from "playwright-core";
import { afterAll, beforeAll, describe, expect, it, vi } from "vitest";
import type {
  KeyPress,
  MenuItem,
  NavigationRequest,
  Partition,
  Shell,
  ShellWindow,
  TabDebugger,
  TabView,
} from "./contract.ts";
import { findBrowser } from "./engine/browser-process.ts";
import type { Frame } from "./frame/frame.ts";
import type { ShellPage } from "./pages/shell-page.ts";
import { type ShellOptions, startShell } from "./shell.ts";
import { driveWorkbench } from "./testing.ts";
import { pause } from "./waiting.ts";

const pageFolder = join(import.meta.dirname, "demonstration");
const bridge = readFileSync(join(pageFolder, "bridge.js"), "utf8");
const soon = <T>(check: () => T) => vi.waitFor(check, { timeout: 20_000, interval: 20 });
const browser = findBrowser(process.env);
if (!browser) console.log("The shell is not tried: no Chromium browser is installed.");

const options: ShellOptions = {
  name: "Demonstration",
  version: "1.2.3",
  packaged: false,
  folders: { userData: "", resources: "", program: "" },
  pageFolder,
  icon: "",
  language: () => "en",
  headless: true,
  testing: true,
  endProcess: () => {},
};

describe.skipIf(!browser)("the shell over a browser", () => {
  const userData = mkdtempSync(join(tmpdir(), "shell-"));
  const menuEntry = join(userData, "menu-entry");
  const usable = vi.fn();
  let shell: Shell;
  let window: ShellWindow;
  let page: DrivenPage;
  let letGo: () => Promise<void>;
  let site: Server;
  let origin: string;

  /** The paths that the site was asked for. */
  const served: (string | undefined)[] = [];
  /** The methods with which its form was asked for. */
  const sent: (string | undefined)[] = [];
  const drive = async () => {
    await letGo?.();
    ({ page, close: letGo } = await driveWorkbench(userData));
  };

  beforeAll(async () => {
    let asked = 0;
    site = createServer((request, reply) => {
      served.push(request.url);
      if (request.url === "/kept") {
        return reply.writeHead(200, { "cache-control": "max-age=3600" }).end(`asked ${++asked}`);
      }
      if (request.url === "/to-refused") return reply.writeHead(302, { location: "/refused" }).end();
      if (request.url === "/file")
        return reply.writeHead(200, { "content-type": "application/zip" }).end("PK");
      if (request.url === "/closed" && request.headers.authorization !== `Basic ${btoa("ana:key")}`) {
        return reply.writeHead(401, { "www-authenticate": 'Basic realm="x"' }).end("Closed");
      }
      if (request.url === "/asks") {
        const empty =
          "document.body.append(document.createElement('iframe')); frames[0].prompt('In an empty frame?')";
        return reply
          .writeHead(200, { "content-type": "text/html" })
          .end(`<body><script>prompt("Your password?"); ${empty}</script>`);
      }
      if (request.url === "/pay") {
        const form = `<title>${request.method}</title><form method="post"><button id="pay">Pay</button></form>`;
        sent.push(request.method);
        return reply.writeHead(200, { "content-type": "text/html" }).end(form);
      }
      if (request.url === "/passkey") {
        const asks = "navigator.credentials.get({ publicKey: { challenge: new Uint8Array(16) } })";
        return reply.writeHead(200, { "content-type": "text/html" }).end(`<body><script>${asks}</script>`);
      }
      if (request.url === "/cookies") return reply.end(request.headers.cookie ?? "none");
      if (request.url === "/worker.js") {
        return reply.writeHead(200, { "content-type": "text/javascript" }).end("postMessage('works')");
      }
      return reply
        .writeHead(200, { "content-type": "text/html" })
        .end(`<title>Site ${request.url}</title><input autofocus>`);
    }).listen(0, "127.0.0.1");
    await new Promise((resolve) => site.once("listening", resolve));
    origin = `http://127.0.0.1:${(site.address() as AddressInfo).port}`;
    writeFileSync(join(userData, "xdg-desktop-menu"), `#!/bin/sh\ntouch ${menuEntry}\n`, { mode: 0o755 });
    shell = await startShell({
      ...options,
      folders: { ...options.folders, userData },
      environment: { ...process.env, PATH: [userData, process.env.PATH].join(delimiter) },
    });
    shell.channels.answer("bootstrap", (from) => ({ page: from.page.id, text: 'a "ç" \u2028' }));
    shell.channels.handle("echo", (_, value) => value);
    shell.channels.listen("usable", usable);
    await shell.started;
    window = shell.openWindow({ url: shell.home, bridge, bounds: { width: 900, height: 600 } });
    await drive();
  });

  afterAll(async () => {
    await letGo?.();
    await shell?.exit(0);
    site.close();
    rmSync(userData, { recursive: true, force: true, maxRetries: 10, retryDelay: 50 });
  });

  it("starts without an entry in the system's menus", () => expect(existsSync(menuEntry)).toBe(false));

  it("carries values between page and host, without loss and in order", async () => {
    expect(await page.evaluate("bootstrap")).toEqual({ page: window.page.id, text: 'a "ç" \u2028' });
    expect(await page.evaluate("typeof toHost")).toBe("undefined");

    const value = JSON.stringify({
      list: [1, null, { deep: true }],
      text: "</script>`\u2028",
      ["__proto__"]: 5,
    });
    const echoed = `port.request("echo", JSON.parse(${JSON.stringify(value)})).then(JSON.stringify)`;
    expect(await page.evaluate(echoed)).toBe(value);
    // Long messages are sent in pieces, which must not divide a character.
    const long = "JSON.stringify('x' + '🙂'.repeat(50_000))";
    expect(await page.evaluate(`port.request("echo", ${long}).then((back) => back === ${long})`)).toBe(true);
    expect(await page.evaluate("port.request('echo').then((value) => typeof value)")).toBe("undefined");
    await page.evaluate("heard = []; port.listen('heard', (text) => void heard.push(text))");
    const sent = [randomBytes(60_000).toString("base64"), "short"];
    for (const text of sent) {
      window.page.send("heard", text);
      // Messages sent in the same turn would be combined.
      await new Promise(setImmediate);
    }
    await soon(async () => expect(await page.evaluate("heard")).toEqual(sent));

    const remove = shell.channels.handle("failing", () => {
      throw new Error("Não foi possível.");
    });
    const refusal = (channel: string) =>
      page.evaluate(`port.request('${channel}').catch((error) => error.message)`);
    expect(await refusal("failing")).toBe("Não foi possível.");
    remove();
    expect(await refusal("failing")).toContain("failing");

    const received: unknown[] = [];
    shell.channels.listen("back", (_, number) => received.push(number));
    await page.evaluate("void port.listen('there', (number) => port.send('back', number))");
    for (let number = 0; number < 200; number++) window.page.send("there", number);
    await soon(() => expect(received).toEqual(Array.from({ length: 200 }, (_, number) => number)));
  });

  it("tells the path of a picked file, and none for one that a script made", async () => {
    const file = join(userData, "a file.txt");
    writeFileSync(file, "x");
    await page.getByLabel("File").setInputFiles(file);
    expect(await page.evaluate("port.filePath(document.getElementById('file').files[0])")).toBe(file);
    expect(await page.evaluate("port.filePath(new File(['x'], 'made-up.txt'))")).toBe("");
  });

  it("hands over many bytes while messages go on", async () => {
    const bytes = Buffer.alloc(20 * 1024 * 1024, 7);
    const id = await window.page.sendBytes(bytes);
    expect(await page.evaluate(`new Uint8Array(port.takeBytes(${id})).lastIndexOf(7)`)).toBe(
      bytes.length - 1,
    );
    expect(await page.evaluate(`port.takeBytes(${id})`)).toBeUndefined();
  });

  it("lets nothing load that the rules refuse", async () => {
    const asked: NavigationRequest[] = [];
    const started = vi.fn();
    const removeListener = window.page.on("navigationStart", started);
    window.page.guard({
      newWindow() {},
      allow(request) {
        asked.push(request);
        return request.mainFrame ? request.url.startsWith(shell.home) : !request.url.endsWith("/refused");
      },
    });
    await page.evaluate(`location.href = "${origin}/away"`);
    await soon(() =>
      expect(asked).toContainEqual({ url: `${origin}/away`, mainFrame: true, redirect: false }),
    );
    expect(await page.evaluate("port.request('echo', 'still here')")).toBe("still here");
    // A reported start would make the application treat the page as gone, though it stays.
    expect(started).not.toHaveBeenCalled();
    removeListener();

    await page.evaluate(`for (const path of ["good", "to-refused"]) {
      document.body.append(Object.assign(document.createElement("iframe"), { src: "${origin}/" + path }));
    }`);
    await soon(() =>
      expect(asked).toContainEqual({ url: `${origin}/refused`, mainFrame: false, redirect: true }),
    );
    await soon(() => expect(served).toContain("/good"));
    expect(served).not.toContain("/refused");
  });

  it("runs the claimed keys of the application menu, unless the page uses them itself", async () => {
    const open = vi.fn();
    const keys = "CmdOrCtrl+O";
    shell.menus.setApplicationMenu([
      {
        kind: "submenu",
        label: "File",
        items: [{ id: "open", label: "Open", keys, claimsKeys: true, run: open }],
      },
    ]);
    await page.getByLabel("Text").click();
    await page.keyboard.press("Control+o");
    await soon(() => expect(open).toHaveBeenCalledTimes(1));

    await page.evaluate("void addEventListener('keydown', use = (event) => event.preventDefault())");
    await page.keyboard.press("Control+o");
    await page.evaluate("removeEventListener('keydown', use)");

    await page.evaluate("port.request('echo', 1)");
    expect(open).toHaveBeenCalledTimes(1);
    // These keys would reload the window with everything in it.
    const loads = usable.mock.calls.length;
    await page.keyboard.press("F5");
    await page.keyboard.press("Control+r");
    expect(await page.evaluate("port.request('echo', 1)")).toBe(1);
    expect(usable).toHaveBeenCalledTimes(loads);
  });

  it("carries out the editing commands of a menu", async () => {
    const field = page.getByLabel("Text");
    await field.fill("some text");
    await field.click();
    for (const [action, expected] of [
      ["selectAll", "some text"],
      ["cut", ""],
      ["paste", "some text"],
      ["undo", ""],
    ] as const) {
      window.page.edit(action);
      await soon(async () => expect(await field.inputValue()).toBe(expected));
    }
  });

  it("reads the selected text aloud until it is told to stop", async () => {
    await page.evaluate("said = []; speechSynthesis.speak = ({ text }) => said.push(text)");
    await page.evaluate("speechSynthesis.cancel = () => said.push('')");
    await page.getByLabel("Text").fill("read me");
    await page.getByLabel("Text").selectText();
    window.page.speak(true);
    window.page.speak(false);
    await soon(async () => expect(await page.evaluate("said")).toEqual(["", "read me", ""]));
  });

  it("begins anew after a reload and after the page's process has gone", async () => {
    const before = usable.mock.calls.length;
    window.page.reload();
    await soon(() => expect(usable).toHaveBeenCalledTimes(before + 1));
    const gone = vi.fn();
    window.page.on("rendererGone", gone);
    const session = await page.context().newCDPSession(page);
    session.send("Page.crash").catch(() => {});
    await soon(() => expect(gone).toHaveBeenCalledTimes(1));
    await window.page.load(shell.home);
    await soon(() => expect(usable).toHaveBeenCalledTimes(before + 2));
    await drive();
  });

  describe("tabs", () => {
    let tab: TabView;
    let partition: Partition;
    const textOf = async () => {
      const session = tab.debugger();
      await session.attach();
      const { result } = await session.send("Runtime.evaluate", { expression: "document.body.textContent" });
      session.detach();
      return (result as { value: string }).value;
    };

    beforeAll(() => {
      partition = shell.partition("persist:browser");
      tab = window.addTab(partition);
      tab.setBounds({ x: 100, y: 50, width: 400, height: 300 });
      tab.setState("shown");
    });

    it("go through their history and tell how a load failed", async () => {
      await tab.page.load(`${origin}/one`);
      expect(tab.history).toEqual({ canGoBack: false, canGoForward: false });
      await tab.page.load(`${origin}/two`);
      expect([tab.page.title, tab.history]).toEqual(["Site /two", { canGoBack: true, canGoForward: false }]);
      tab.go("back");
      await soon(() => expect(tab.page.title).toBe("Site /one"));
      await soon(() => expect(tab.history).toEqual({ canGoBack: false, canGoForward: true }));

      const failed = vi.fn();
      tab.page.on("loadFailed", failed);
      const url = "http://127.0.0.1:9/";
      await expect(tab.page.load(url)).rejects.toThrow("net::ERR_");
      await soon(() =>
        expect(failed).toHaveBeenCalledWith(expect.objectContaining({ code: -2, url, mainFrame: true })),
      );
    });

    it("don't try again by themselves, which would end the message about a failure", async () => {
      await tab.page.load(`${origin}/one`);
      const loading = vi.fn();
      const end = tab.page.on("loading", loading);
      await expect(tab.page.load("http://nowhere.invalid/")).rejects.toThrow("net::ERR_");
      await pause(1000);
      end();
      expect(loading.mock.calls).toEqual([[true], [false]]);
    });

    it("have the title of the page in sight, and of a long one no more than one can read", async () => {
      await tab.page.load(`${origin}/one`);
      await tab.page.load(`${origin}/cookies`);
      await soon(() => expect(tab.page.title).toBe(""));
      await tab.page.load(`${origin}/${"x".repeat(5000)}`);
      await soon(() => expect(tab.page.title).toHaveLength(1000));
    });

    it("have the colours that the person chose for the application, also later ones", async () => {
      shell.theme.source = "dark";
      const later = window.addTab(shell.partition("later"));
      for (const one of [tab, later]) {
        await one.page.load(`${origin}/one`);
        const session = one.debugger();
        await session.attach();
        const expression = "matchMedia('(prefers-color-scheme: dark)').matches";
        await soon(async () =>
          expect(await session.send("Runtime.evaluate", { expression })).toMatchObject({
            result: { value: true },
          }),
        );
        session.detach();
      }
      later.close();
      shell.theme.source = "system";
    });

    it("never open a window, but tell its address", async () => {
      const newWindow = vi.fn();
      tab.page.guard({ newWindow, allow: () => true });
      await tab.page.load(`${origin}/opener`);
      // The page would hang if the test library were still connected.
      await letGo();
      const session = tab.debugger();
      await session.attach();
      await session.send("Runtime.evaluate", { expression: `open("${origin}/new")`, userGesture: true });
      await soon(() => expect(newWindow).toHaveBeenCalledWith(`${origin}/new`));
      const add = (html: string) =>
        `document.body.innerHTML = ${JSON.stringify(html)}; document.body.firstChild`;
      const click = `dispatchEvent(new MouseEvent("click", { ctrlKey: true, cancelable: true }))`;
      const clickLink = `${add(`<a href="/beside">Link</a>`)}.${click}`;
      await session.send("Runtime.evaluate", { expression: clickLink, userGesture: true });
      await soon(() => expect(newWindow).toHaveBeenLastCalledWith(`${origin}/beside`));
      expect(newWindow).toHaveBeenCalledTimes(2);

      // What a form sends for a new window is answered in the page's place.
      const button = "<button>Pay</button></form>";
      for (const pay of [
        `<form method="post" action="/pay" target="_blank">${button}`,
        `<form method="post" action="/pay" target="receipt">${button}`,
        `<form method="post" action="/pay">${button}<base target="_blank">`,
        `<form method="post" action="/pay" onsubmit="target = '_blank'">${button}`,
      ].flatMap((form) => [`${add(form)}.firstChild.click()`, `${add(form)}.submit()`])) {
        await tab.page.load(`${origin}/opener`);
        await session.send("Runtime.evaluate", { expression: pay, userGesture: true });
        await soon(() => expect(tab.page.title).toBe("POST"));
        expect(sent.splice(0)).toEqual(["POST"]);
      }
      // A frame in a component is part of the page.
      const component = `<p><template shadowrootmode="open"><iframe name="inside"></iframe></template></p>`;
      const parts = JSON.stringify(`${component}<a href="/one" target="inside">Link</a>`);
      const follow = `document.body.setHTMLUnsafe(${parts}); document.body.lastChild.click()`;
      await session.send("Runtime.evaluate", { expression: follow, userGesture: true });
      const frame = "document.body.firstChild.shadowRoot.firstChild";
      const showsInside = (value: string) =>
        soon(async () =>
          expect(
            await session.send("Runtime.evaluate", { expression: `${frame}.contentDocument.title` }),
          ).toMatchObject({ result: { value } }),
        );
      await showsInside("Site /one");
      // A script may name it too.
      const link = `Object.assign(document.body.lastChild, { href: "/two", target: "renamed" })`;
      const followAgain = `${frame}.contentWindow.name = "renamed"; ${link}.click()`;
      await session.send("Runtime.evaluate", { expression: followAgain, userGesture: true });
      await showsInside("Site /two");
      // A link that only a script knows is answered there too.
      const leave = `Object.assign(document.createElement("a"), { href: "/once", target: "_blank" }).click()`;
      await session.send("Runtime.evaluate", { expression: leave, userGesture: true });
      await soon(() => expect(tab.page.title).toBe("Site /once"));
      expect(served.filter((url) => url === "/once")).toHaveLength(1);
      expect(newWindow).toHaveBeenCalledTimes(2);
      session.detach();
      await drive();
    });

    it("say which site asks the person something, whatever frame it asks from", async () => {
      const { overlays } = (window as unknown as { frame: Pick<Frame, "overlays"> }).frame;
      const ask = vi.spyOn(overlays, "ask").mockResolvedValue(null);
      await tab.page.load(`${origin}/one`);
      await letGo();
      const session = tab.debugger();
      await session.attach();
      const asks = (text: string) => {
        const prompt = `setTimeout(() => done(frames[0].prompt("${text}")))`;
        const expression = `document.body.append(document.createElement("iframe")); new Promise((done) => ${prompt})`;
        return session.send("Runtime.evaluate", { expression, awaitPromise: true });
      };
      // While the person types elsewhere, the question is not shown, since their text would go into its field.
      window.page.focus();
      await soon(() => expect(window.page.focused).toBe(true));
      await asks("Your words?");
      tab.page.focus();
      await soon(() => expect(window.page.focused).toBe(false));
      await asks("Your key?");
      const title = `${new URL(origin).host} says`;
      const question = expect.objectContaining({ title, text: "Your key?" });
      expect(ask).toHaveBeenCalledExactlyOnceWith(question, expect.anything());

      // Drawing endless accents would stop the whole window.
      await session.send("Runtime.evaluate", {
        expression: "prompt('Your name?', 'a' + '\\u0301'.repeat(50_000))",
      });
      expect(ask.mock.lastCall?.[0].field?.length).toBeLessThan(20_000);

      ask.mockClear();
      const other = `${origin.replace("127.0.0.1", "localhost")}/asks`;
      for (const src of [`data:text/html,<script>prompt("Nobody?")</script>`, other]) {
        const frame = `Object.assign(document.createElement("iframe"), { src: ${JSON.stringify(src)} })`;
        await session.send("Runtime.evaluate", { expression: `document.body.append(${frame})` });
      }
      await soon(() => expect(ask).toHaveBeenCalledTimes(2));
      const asked = ask.mock.calls.map(([{ title, text }]) => `${title}: ${text}`);
      const host = new URL(other).host;
      expect(asked).toEqual([`${host} says: Your password?`, `${host} says: In an empty frame?`]);
      ask.mockRestore();
      window.page.focus();
      await soon(() => expect(window.page.focused).toBe(true));
      session.detach();
      await drive();
    });

    it("ask before a reload sends a form again, and never do so for an agent", async () => {
      const { overlays } = (window as unknown as { frame: Pick<Frame, "overlays"> }).frame;
      const ask = vi.spyOn(overlays, "ask").mockResolvedValue(null);
      const kept = vi.fn();
      tab.page.on("kept", kept);
      await tab.page.load(`${origin}/pay`);
      const session = tab.debugger();
      await session.attach();
      const run = (expression: string) => session.send("Runtime.evaluate", { expression, userGesture: true });
      await run("pay.click()");
      await soon(() => expect(tab.page.title).toBe("POST"));
      tab.page.reload();
      await soon(() => expect(kept).toHaveBeenCalledTimes(1));
      expect(ask).not.toHaveBeenCalled();

      await run("onbeforeunload = (event) => event.preventDefault()");
      const detached = new Promise<void>((resolve) => session.onDetach(resolve));
      session.detach();
      await detached;
      // The person's panel has the keyboard.
      window.page.focus();
      await soon(() => expect(window.page.focused).toBe(true));
      ask.mockResolvedValueOnce("");
      tab.page.reload();
      await soon(() => expect(kept).toHaveBeenCalledTimes(2));
      expect(ask.mock.calls.map(([{ title }]) => title)).toEqual([
        `Leave ${new URL(origin).host}?`,
        "Send the form again?",
      ]);
      expect(sent).toEqual(["GET", "POST"]);
      ask.mockResolvedValue("");
      tab.page.reload();
      await soon(() => expect(sent).toEqual(["GET", "POST", "POST"]));
      // An agent's reload opens the address.
      await tab.page.load(`${origin}/pay`);
      expect(sent).toEqual(["GET", "POST", "POST", "GET"]);
      ask.mockRestore();
    });

    it("ask once before text in them is lost with the application, without being left", async () => {
      const { frame } = window as unknown as { frame: Frame };
      const ask = vi.spyOn(frame.overlays, "ask").mockResolvedValue(null);
      await letGo();
      window.page.focus();
      await soon(() => expect(tab.page.focused).toBe(false));
      await tab.page.load(`${origin}/one`);
      expect(await shell.mayQuit()).toBe(true);
      const session = tab.debugger();
      await session.attach();
      const expression = "onbeforeunload = (event) => event.preventDefault()";
      await session.send("Runtime.evaluate", { expression, userGesture: true });
      // An agent's text is no reason to stay.
      expect(await shell.mayQuit()).toBe(true);
      // The person has been in the page, and writes to the agent now.
      for (const type of ["mousePressed", "mouseReleased"] as const) {
        const click = { type, x: 5, y: 5, button: "left", clickCount: 1 } as const;
        await (tab.page as ShellPage).view?.session.send("Input.dispatchMouseEvent", click);
      }
      await soon(() => expect(tab.page.focused).toBe(true));
      window.page.focus();
      await soon(() => expect(tab.page.focused).toBe(false));
      expect(await shell.mayQuit()).toBe(false);
      ask.mockClear();
      const detached = new Promise<void>((resolve) => session.onDetach(resolve));
      session.detach();
      await detached;
      tab.setState("hidden");
      expect(ask).not.toHaveBeenCalled();
      expect(await Promise.all([shell.mayQuit(), shell.mayQuit()])).toEqual([false, false]);
      expect(ask).toHaveBeenCalledTimes(1);
      expect(ask.mock.calls[0]?.[0].text).toContain(new URL(origin).host);
      ask.mockResolvedValue("");
      expect(await shell.mayQuit()).toBe(true);
      expect(tab.page.title).toBe("Site /one");
      tab.setState("shown");
      await tab.page.load(`${origin}/two`);
      ask.mockRestore();
      await drive();
    });

    it("ask before text in them is lost, but not for an agent, and are silent when told so", async () => {
      const { overlays } = (window as unknown as { frame: Pick<Frame, "overlays"> }).frame;
      const ask = vi.spyOn(overlays, "ask").mockResolvedValue(null);
      const kept = vi.fn();
      tab.page.on("kept", kept);
      const session = tab.debugger();
      const detached = () => new Promise<void>((resolve) => session.onDetach(resolve));
      const write = async () => {
        await tab.page.load(`${origin}/one`);
        await letGo();
        await session.attach();
        const expression = "onbeforeunload = (event) => event.preventDefault()";
        await session.send("Runtime.evaluate", { expression, userGesture: true });
      };
      await write();
      const ended = detached();
      session.detach();
      await ended;
      // The person's panel has the keyboard, and hides the page as soon as it navigates.
      window.page.focus();
      await soon(() => expect(window.page.focused).toBe(true));
      tab.page.reload();
      await soon(() => expect(kept).toHaveBeenCalledTimes(1));
      tab.setState("hidden");
      await expect(tab.page.load(`${origin}/two`)).rejects.toThrow("ABORTED");
      tab.setState("shown");
      tab.go("back");
      await soon(() => expect(kept).toHaveBeenCalledTimes(3));
      expect(tab.page.title).toBe("Site /one");
      const question = expect.objectContaining({ title: `Leave ${new URL(origin).host}?`, cancel: "Stay" });
      expect(ask.mock.calls.map(([asked]) => asked)).toEqual([question, question, question]);
      ask.mockResolvedValue("");
      await tab.page.load(`${origin}/two`);
      expect(ask).toHaveBeenCalledTimes(4);
      await write();
      await tab.page.load(`${origin}/two`);
      expect(ask).toHaveBeenCalledTimes(4);

      ask.mockClear().mockResolvedValue(false);
      tab.page.focus();
      await soon(() => expect(window.page.focused).toBe(false));
      for (let time = 0; time < 3; time++) await session.send("Runtime.evaluate", { expression: "alert(1)" });
      expect(ask).toHaveBeenCalledTimes(1);
      ask.mockRestore();
      session.detach();
      await drive();
    });

    it("say that a file is not downloaded and a page not printed, and let in who knows the password", async () => {
      const { overlays } = (window as unknown as { frame: Pick<Frame, "overlays"> }).frame;
      const ask = vi.spyOn(overlays, "ask").mockResolvedValue("");
      const titles = () => ask.mock.calls.map(([{ title }]) => title);
      await tab.page.load(`${origin}/one`);
      await letGo();
      // Uses the page's own session, so that the click doesn't count as the agent's.
      const session = (tab.page as ShellPage).view?.session;
      tab.page.focus();
      await soon(() => expect(window.page.focused).toBe(false));
      for (const link of ["href: '/file'", "href: 'data:,x', download: 'x.txt'"]) {
        const expression = `Object.assign(document.createElement("a"), { ${link} }).click()`;
        await session?.send("Runtime.evaluate", { expression, userGesture: true });
        await soon(() => expect(ask).toHaveBeenCalledTimes(1));
        expect(titles()).toEqual(["The file wasn't downloaded"]);
        ask.mockClear();
      }
      const printFrame = `
        const inner = document.body.appendChild(document.createElement("iframe")).contentWindow;
        inner.document.write("A receipt");
        inner.print()`;
      await session?.send("Runtime.evaluate", { expression: printFrame });
      await soon(() => expect(titles()).toEqual(["The page wasn't printed"]));
      ask.mockClear();

      tab.page.guard({ newWindow() {}, allow: () => false });
      const leave = `Object.assign(document.createElement("a"), { href: "http://old.example/" }).click()`;
      await session?.send("Runtime.evaluate", { expression: leave, userGesture: true });
      await soon(() => expect(titles()).toEqual(["old.example doesn't open here"]));
      tab.page.guard({ newWindow() {}, allow: () => true });
      ask.mockClear();

      // A page that saves files without end must leave a way out.
      const save = `Object.assign(document.createElement("a"), { href: "data:,x", download: "x" }).click()`;
      const saveMany = () =>
        session?.send("Runtime.evaluate", {
          expression: `new Promise((done) => { let left = 5; const go = () => { ${save}; left-- ? setTimeout(go, 50) : done(); }; go(); })`,
          awaitPromise: true,
        });
      let answer = (_: string | false) => {};
      ask.mockImplementation(() => new Promise((resolve) => (answer = resolve)));
      await saveMany();
      expect(ask).toHaveBeenCalledTimes(1);
      answer("");
      await saveMany();
      expect(ask.mock.calls.slice(1)).toEqual([
        [expect.objectContaining({ silence: "Don't tell me again" }), expect.anything()],
      ]);
      answer(false);
      await saveMany();
      expect(ask).toHaveBeenCalledTimes(2);
      // That says nothing about its other questions.
      ask.mockResolvedValueOnce("");
      expect(await session?.send("Runtime.evaluate", { expression: "confirm()" })).toMatchObject({
        result: { value: true },
      });
      ask.mockReset();

      window.page.focus();
      await soon(() => expect(window.page.focused).toBe(true));
      ask.mockResolvedValueOnce("ana\nwrong").mockResolvedValueOnce("ana\nkey");
      await tab.page.load(`${origin}/closed`);
      // The question waits until the person is in the page: what they type elsewhere must not become the name.
      expect(ask).not.toHaveBeenCalled();
      tab.page.focus();
      await soon(() => expect(tab.page.title).toBe("Site /closed"));
      expect(titles()).toEqual(Array(2).fill(`Sign in to ${new URL(origin).host}`));
      ask.mockRestore();
      window.page.focus();
      await soon(() => expect(window.page.focused).toBe(true));
      await drive();
    });

    it("ask for a passkey only while the person is in them, since the engine asks over the whole window", async () => {
      // An address of numbers has no passkeys.
      const asking = `${origin.replace("127.0.0.1", "localhost")}/passkey`;
      await letGo();
      window.page.focus();
      await soon(() => expect(window.page.focused).toBe(true));
      for (const address of [asking, `${origin}/one`, asking]) await tab.page.load(address);
      await pause(1500);
      expect(window.page.focused).toBe(true);

      await tab.page.load(`${origin}/one`);
      tab.page.focus();
      await soon(() => expect(tab.page.focused).toBe(true));
      await tab.page.load(asking);
      await soon(() => expect(tab.page.focused).toBe(false));
      // Takes the question back.
      await tab.page.load(`${origin}/one`);
      window.page.focus();
      await soon(() => expect(window.page.focused).toBe(true));
      await drive();
    });

    it("open the system's file dialog only while the person is in them", async () => {
      await tab.page.load(`${origin}/one`);
      await letGo();
      // Uses the page's own session, so that the click doesn't count as the agent's.
      const session = (tab.page as ShellPage).view?.session;
      // Without a display the dialog is cancelled as soon as it opens.
      const expression = `new Promise((told) => {
        const input = Object.assign(document.createElement("input"), { type: "file", oncancel: () => told("opened") });
        input.click();
        setTimeout(told, 500, "nothing");
      })`;
      const choose = async () => {
        const options = { expression, userGesture: true, awaitPromise: true };
        return (await session?.send("Runtime.evaluate", options))?.result.value;
      };
      window.page.focus();
      await soon(() => expect([window.page.focused, tab.page.focused]).toEqual([true, false]));
      expect(await choose()).toBe("nothing");
      tab.page.focus();
      await soon(() => expect(tab.page.focused).toBe(true));
      expect(await choose()).toBe("opened");
      window.page.focus();
      await soon(() => expect(window.page.focused).toBe(true));
      await drive();
    });

    it("can't end the browser by asking for an identity document", async () => {
      await tab.page.load(`${origin}/one`);
      const asked = { protocol: "openid4vp-v1-unsigned", data: { response_type: "vp_token", nonce: "1" } };
      const expression = `navigator.credentials.get({ digital: { requests: [${JSON.stringify(asked)}] } }).catch(String)`;
      const session = tab.debugger();
      await session.attach();
      await session.send("Runtime.evaluate", { expression, userGesture: true, awaitPromise: true });
      session.detach();
      await tab.page.load(`${origin}/two`);
    });

    it("tell a title that never rests some times a second, and where it ends", async () => {
      await tab.page.load(`${origin}/one`);
      const told: string[] = [];
      const stop = tab.page.on("title", (title) => told.push(title));
      const session = tab.debugger();
      await session.attach();
      const expression = `(async () => {
        for (const end = Date.now() + 600; Date.now() < end; document.title = Date.now())
          await new Promise((done) => setTimeout(done, 1));
        document.title = "end";
      })()`;
      await session.send("Runtime.evaluate", { expression, awaitPromise: true });
      await soon(() => expect(told.at(-1)).toBe("end"));
      expect(told.length).toBeLessThan(30);
      stop();
      session.detach();
    });

    it("have their history read some times a second, however often and long a page changes its address", async () => {
      await tab.page.load(`${origin}/one`);
      const { session } = (tab.page as ShellPage).view ?? {};
      if (!session) throw new Error("The tab has no view.");
      const send = vi.spyOn(session, "send");
      const expression = `(async () => {
        for (let count = 0; count < 80; count++) {
          history.pushState(0, "", "?" + count);
          await new Promise((done) => setTimeout(done, 5));
        }
        history.pushState(0, "", "?" + "x".repeat(1e6));
      })()`;
      await session.send("Runtime.evaluate", { expression, awaitPromise: true });
      await soon(() => expect(tab.page.url).toBe(`${origin}/one?79`));
      expect(tab.history).toEqual({ canGoBack: true, canGoForward: false });
      const reads = send.mock.calls.filter(([method]) => method === "Page.getNavigationHistory");
      expect(reads.length).toBeLessThan(40);
      send.mockRestore();
    });

    it("share what their partition keeps, until it is cleared", async () => {
      const cookie = { url: origin, path: "/", secure: false, httpOnly: true, sameSite: "lax" } as const;
      await partition.setCookie({ ...cookie, name: "kept", value: "1" });
      await shell.partition("other").setCookie({ ...cookie, name: "other", value: "1" });
      await tab.page.load(`${origin}/cookies`);
      expect(await textOf()).toBe("kept=1");
      for (const text of ["asked 1", "asked 1", "asked 2"]) {
        if (text === "asked 2") await partition.clear();
        await tab.page.load(`${origin}/kept`);
        expect(await textOf()).toBe(text);
        await tab.page.load(`${origin}/one`);
      }
      await tab.page.load(`${origin}/cookies`);
      expect(await textOf()).toBe("none");
    });

    it("are captured unseen, in the size that their debugger asks for", async () => {
      const session = tab.debugger();
      await session.attach();
      tab.setState("painted");
      const size = { width: 1200, height: 800, scale: 1 / 3 };
      await session.send("Emulation.setDeviceMetricsOverride", size);
      const inner = { expression: "innerWidth + 'x' + innerHeight" };
      await soon(async () =>
        expect(await session.send("Runtime.evaluate", inner)).toMatchObject({
          result: { value: "1200x800" },
        }),
      );
      expect(await tab.capture({ scale: 0.5, quality: 50 })).toMatchObject({ width: 600, height: 400 });
      // The position is in pixels of the scaled view.
      await session.send("Runtime.evaluate", {
        expression: "onmousedown = (event) => { title = event.clientX }",
      });
      const press = { type: "mousePressed", x: 200, y: 100, button: "left", clickCount: 1 };
      await session.send("Input.dispatchMouseEvent", press);
      expect(await session.send("Runtime.evaluate", { expression: "title" })).toMatchObject({
        result: { value: 600 },
      });
      await session.send("Emulation.clearDeviceMetricsOverride");
      session.detach();
      tab.setState("shown");
    });

    it("follow the window's zoom, unless their debugger has set their size", async () => {
      await tab.page.load(`${origin}/one`);
      const session = tab.debugger();
      await session.attach();
      const isWide = (width: number) =>
        soon(async () => {
          const { result } = await session.send("Runtime.evaluate", { expression: "innerWidth" });
          expect((result as { value: number }).value).toBe(width);
        });
      await isWide(400);
      window.page.zoom("in");
      await isWide(364);
      await tab.page.load(`${origin.replace("127.0.0.1", "localhost")}/two`);
      await isWide(364);
      await session.send("Emulation.setDeviceMetricsOverride", { width: 600, height: 300, scale: 0.5 });
      await isWide(600);
      await session.send("Emulation.clearDeviceMetricsOverride");
      window.page.zoom("reset");
      await isWide(400);
      session.detach();
    });

    it("withhold the key presses that a rule picks", async () => {
      const pressed = vi.fn();
      tab.forwardKeys((press: KeyPress) => press.ctrlKey && press.key === "k", pressed);
      await tab.page.load(`${origin}/keys`);
      const session = tab.debugger();
      await session.attach();
      await session.send("Runtime.evaluate", {
        expression: "seen = []; onkeydown = ({ key }) => seen.push(key)",
      });
      await session.send("Input.dispatchKeyEvent", { type: "rawKeyDown", key: "k", modifiers: 2 });
      const detached = new Promise<void>((resolve) => session.onDetach(resolve));
      session.detach();
      await detached;
      tab.page.focus();
      await soon(() => expect(tab.page.focused).toBe(true));
      for (const key of ["k", "j"]) (tab.page as ShellPage).press({ key, modifiers: 2, misses: 1 });
      await soon(() => expect(pressed).toHaveBeenCalledTimes(1));
      await session.attach();
      const seen = await session.send("Runtime.evaluate", { expression: "seen.join()" });
      // Only the first press was the agent's.
      expect(seen).toMatchObject({ result: { value: "k,j" } });
    });
  });

  describe("a tab that an agent drives", () => {
    let tab: TabView;
    let agent: TabDebugger;
    const evaluate = async (expression: string, sessionId?: string) => {
      const question = { expression, awaitPromise: true, returnByValue: true };
      const { result } = await agent.send("Runtime.evaluate", question, sessionId);
      return (result as { value?: unknown }).value;
    };

    beforeAll(async () => {
      tab = window.addTab(shell.partition("agent"));
      tab.setBounds({ x: 0, y: 0, width: 400, height: 300 });
      tab.setState("painted");
      await tab.page.load(`${origin}/form`);
      agent = tab.debugger();
      await agent.attach();
    });

    afterAll(() => tab.close());

    it("leaves the keyboard to the page that the person types into", async () => {
      await page.getByLabel("Text").fill("");
      await page.getByLabel("Text").click();
      await evaluate("document.querySelector('input').focus()");
      await agent.send("Input.insertText", { text: "agent" });
      await page.keyboard.type("person");
      expect(await page.getByLabel("Text").inputValue()).toBe("person");
      expect(await evaluate("document.querySelector('input').value")).toBe("agent");
    });

    it("runs workers and keeps the browser's keys from the window, also in frames of other sites", async () => {
      const attached: string[] = [];
      agent.onMessage((method, { sessionId }) => {
        if (method === "Target.attachedToTarget") attached.push(sessionId as string);
      });
      const filter = [{ type: "iframe" }, { exclude: true }];
      const frames = { autoAttach: true, waitForDebuggerOnStart: false, flatten: true, filter };
      await agent.send("Target.setAutoAttach", frames);
      const other = `${origin.replace("127.0.0.1", "localhost")}/frame`;
      await evaluate(
        `document.body.append(Object.assign(document.createElement("iframe"), { src: "${other}" }))`,
      );
      await soon(() => expect(attached).toHaveLength(1));
      const work = "new Promise((done) => { new Worker('/worker.js').onmessage = ({ data }) => done(data) })";
      for (const session of [undefined, attached[0]]) expect(await evaluate(work, session)).toBe("works");
      await evaluate("onkeydown = (event) => { cancelled = event.defaultPrevented }", attached[0]);
      await agent.send("Input.dispatchKeyEvent", { type: "rawKeyDown", key: "w", modifiers: 2 }, attached[0]);
      await soon(async () => expect(await evaluate("cancelled", attached[0])).toBe(true));
    });
  });

  it("puts a window away and brings it back, with the same page", async () => {
    const { page: same } = window;
    const before = usable.mock.calls.length;
    const events: string[] = [];
    for (const event of ["show", "hide", "closed"] as const) window.on(event, () => events.push(event));
    window.hide();
    window.setBounds({ width: 700, height: 500 });
    window.show();
    await soon(() => expect(usable).toHaveBeenCalledTimes(before + 1));
    expect([events, window.page === same, window.bounds.width]).toEqual([["hide", "show"], true, 700]);
  });

  it("comes back when what is around its page crashes", async () => {
    const before = usable.mock.calls.length;
    const { engine, targetId } = (window as unknown as { frame: Frame }).frame;
    (await engine.connection.attach(targetId)).tell("Page.crash");
    await soon(() => expect(usable).toHaveBeenCalledTimes(before + 1));
  });

  it("comes back when the browser goes away, and ends when its window closes", async () => {
    const before = usable.mock.calls.length;
    const gone = vi.fn();
    window.page.on("rendererGone", gone);
    const lock = readlinkSync(join(userData, "engine/1/SingletonLock"));
    process.kill(Number(lock.slice(lock.lastIndexOf("-") + 1)), "SIGKILL");
    await soon(() => expect(usable).toHaveBeenCalledTimes(before + 1));
    expect([gone.mock.calls.length, window.destroyed]).toEqual([1, false]);

    const order: string[] = [];
    window.on("close", () => order.push(`close ${window.bounds.width}`));
    window.page.on("destroyed", () => order.push("page"));
    window.on("closed", () => order.push("closed"));
    const allClosed = new Promise((resolve) => shell.onAllWindowsClosed(() => resolve(undefined)));
    window.close();
    await allClosed;
    expect(order).toEqual(["close 700", "page", "closed"]);
    expect(() => window.page.send("late")).toThrow();
  });
});

describe.skipIf(!browser)("the shell over a browser that knows no frame pages", () => {
  it("shows the page itself in a plain window, with menus and without tabs", async () => {
    const userData = mkdtempSync(join(tmpdir(), "shell-"));
    const shell = await startShell({ ...options, folders: { ...options.folders, userData }, plain: true });
    await shell.started;
    shell.channels.answer("bootstrap", () => "known");
    const window = shell.openWindow({ url: shell.home, bridge, bounds: { width: 900, height: 600 } });
    const { page, close } = await driveWorkbench(userData);
    // The first document of a plain window is replaced by the page.
    await page.waitForFunction("globalThis.bootstrap === 'known'");
    expect(() => window.addTab(shell.partition("browser"))).toThrow("cannot show other sites");

    const run = vi.fn();
    const items: MenuItem[] = [
      { id: "first", label: "First" },
      { id: "off", label: "Off", enabled: false },
      { kind: "submenu", label: "More", items: [{ id: "inner", label: "Inner", run }] },
    ];
    const pick = async (...keys: string[]) => {
      const picked = shell.menus.popup(window, items, { x: 50, y: 50 });
      await page.waitForFunction("document.activeElement !== document.body");
      for (const key of keys) await page.keyboard.press(key);
      return picked;
    };
    expect(await pick("End", "ArrowRight", "ArrowLeft", "ArrowRight", "Enter")).toBe("inner");
    expect(run).toHaveBeenCalledTimes(1);
    expect(await pick("ArrowDown", "ArrowDown", "Enter", "Escape")).toBeNull();
    expect(await pick("m", "f", "Enter")).toBe("first");

    // A pointer that rests where an entry appears does not choose it.
    await page.mouse.move(70, 65);
    const untouched = shell.menus.popup(window, items, { x: 50, y: 50 });
    await pause(300);
    for (const key of ["Enter", "Escape"]) await page.keyboard.press(key);
    expect(await untouched).toBeNull();

    // Moves between the menus of a bar by arrow key and by pointer.
    const go = vi.fn();
    const names = [0, 60, 120].map((left) => ({ left, right: left + 60 }));
    const turn = async (way: () => Promise<void>) => {
      const picked = shell.menus.popup(window, items, { x: 0, y: 30 }, { names, current: 0, go });
      await page.waitForFunction("document.activeElement !== document.body");
      await way();
      expect(await picked).toBeNull();
    };
    await turn(() => page.keyboard.press("ArrowLeft"));
    await turn(() => page.mouse.move(70, 10));
    await turn(() => page.mouse.click(300, 300));
    expect(go.mock.calls).toEqual([[2], [1]]);

    // Without system dialogs the window shows the question itself.
    const opened = shell.dialogs.openFolder({ title: "Folder" });
    await page.waitForFunction("document.activeElement !== document.body");
    // The Tab key moves within the question, never into the page below.
    for (const key of ["Tab", "Tab", "Tab"]) await page.keyboard.press(key);
    await page.keyboard.type(join(userData, "missing"));
    await page.keyboard.press("Enter");
    await pause(100);
    await page.waitForFunction("document.activeElement !== document.body");
    await page.keyboard.type(userData);
    await page.keyboard.press("Enter");
    expect(await opened).toBe(userData);

    // Two questions at the same time get an answer each.
    const standing = (questions: number) =>
      page.waitForFunction(`document.querySelectorAll("body > [style*='inset: 0']").length === ${questions}`);
    const both = ["One", "Two"].map((title) => shell.dialogs.openFolder({ title }));
    for (const questions of [2, 1]) {
      await standing(questions);
      await page.keyboard.press("Escape");
    }
    await standing(0);
    expect(await Promise.all(both)).toEqual([undefined, undefined]);

    const newWindow = vi.fn();
    window.page.guard({ newWindow, allow: () => true });
    await page.evaluate("void setTimeout(() => open('http://127.0.0.1:9/', '', 'noopener'), 300)");
    // The page would hang if the test library were still connected.
    await close();
    await soon(() => expect(newWindow).toHaveBeenCalledWith("http://127.0.0.1:9/"));
    const again = await driveWorkbench(userData);
    expect(again.page.context().pages()).toHaveLength(1);
    await again.close();
    await shell.exit(0);
    rmSync(userData, { recursive: true, force: true, maxRetries: 10, retryDelay: 50 });
  });
});
