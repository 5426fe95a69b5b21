import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { expect, test } from "vitest";
import type { KeyPress } from "../../shell/contract.ts";
import { browserAddress } from "./address.ts";
import { waitForLocalServer } from "./local-server.ts";
import { readKeyPress } from "./page/key-press.ts";
import { cutBytes } from "./page/observation.ts";
import { belongsToWorkbench } from "./workbench-keys.ts";

test.each([
  [" https://example.com/a b ", "https://example.com/a%20b"],
  ["http://0.0.0.0:5173/x?y#z", "http://localhost:5173/x?y#z"],
  ["http://[::]:80/", "http://localhost/"],
  ["http://127.0.0.1:3000", "http://127.0.0.1:3000/"],
  ["http://example.com", null],
  ["http://localhost.example.com", null],
  ["https://ana:segredo@example.com", null],
  ["file:///etc/passwd", null],
  ["javascript:alert(1)", null],
  [undefined, null],
])("a tab shows %s as %s", (raw, address) => {
  expect(browserAddress(raw)).toBe(address);
});

test("a tab shows addresses as long as those with which companies sign in", () => {
  const address = `https://example.com/?SAMLRequest=${"x".repeat(4000)}`;
  expect(browserAddress(address)).toBe(address);
});

test("a server that is announced before it listens is waited for, unless nobody wants it any more", async () => {
  const server = createServer().listen(0, "127.0.0.1");
  await new Promise((resolve) => server.once("listening", resolve));
  const { port } = server.address() as AddressInfo;
  const url = new URL(`http://localhost:${port}/`);
  await new Promise((resolve) => server.close(resolve));
  let isWanted = true;
  const waiting = waitForLocalServer(url, () => isWanted);
  setTimeout(() => server.listen(port, "127.0.0.1"), 200);
  expect(await waiting).toBe("ready");
  await new Promise((resolve) => server.close(resolve));
  setTimeout(() => {
    isWanted = false;
  }, 50);
  expect(await waitForLocalServer(url, () => isWanted)).toBeUndefined();
});

test("the workbench's chords are its own inside a page, all other keys the page's", () => {
  const none = { code: "", ctrlKey: false, metaKey: false, shiftKey: false, altKey: false };
  const belongs = (key: string, held: Partial<KeyPress> = {}) =>
    belongsToWorkbench({ ...none, repeat: false, composing: false, key, ...held });
  const [ctrlKey, metaKey, shiftKey, altKey] = [true, true, true, true];
  const own = [
    belongs("Escape"),
    belongs("F6", { shiftKey }),
    belongs("k", { ctrlKey }),
    belongs("K", { metaKey }),
    belongs("л", { ctrlKey, code: "KeyK" }),
    belongs("Dead", { ctrlKey, code: "Backquote" }),
    belongs("W", { ctrlKey, shiftKey }),
    belongs("}", { ctrlKey, shiftKey, code: "BracketRight" }),
  ];
  const foreign = [
    belongs("k"),
    belongs("Escape", { shiftKey }),
    belongs("k", { ctrlKey, metaKey }),
    belongs("k", { ctrlKey, altKey }),
    belongs("k", { ctrlKey, composing: true }),
    belongs("w", { ctrlKey }),
    belongs("c", { ctrlKey }),
  ];
  expect(own).not.toContain(false);
  expect(foreign).not.toContain(true);
});

test.each([
  ["Enter", { key: "Enter", windowsVirtualKeyCode: 13, modifiers: 0, text: "\r" }],
  ["A", { key: "A", code: "KeyA", text: "A" }],
  ["control+ENTER", { key: "Enter", modifiers: 2 }],
  ["Cmd+Shift+z", { key: "z", code: "KeyZ", modifiers: 12 }],
  ["space", { key: " ", code: "Space", text: " " }],
  ["Control+c", "Clipboard shortcuts"],
  ["shift+Insert", "Clipboard shortcuts"],
  ["F5", "Unsupported browser key"],
  ["+", "Unsupported browser key modifier"],
  ["Hyper+a", "Unsupported browser key modifier"],
])("the agent presses %s", (name, expected) => {
  if (typeof expected === "string") expect(() => readKeyPress(name)).toThrow(expected);
  else {
    const [down] = readKeyPress(name).events;
    expect(down).toMatchObject(expected);
    expect("text" in (down ?? {})).toBe("text" in expected);
  }
});

test("a cut text ends in a whole character", () => {
  expect(cutBytes("ação", 6)).toBe("ação");
  expect(cutBytes("ação!", 5)).toBe("a");
  expect(cutBytes("x".repeat(600), 512)).toHaveLength(509);
});
