import { existsSync, readFileSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { temporaryFolder } from "../../host/files/temporary-folder.fixture.ts";
import { BrowserHistory } from "./history.ts";

let folder: string;
let file: string;

beforeEach(() => {
  folder = temporaryFolder();
  file = join(folder, "browser-history.json");
});

const stored = () => JSON.parse(readFileSync(file, "utf8"));

test("visits are kept newest first, with the title that comes later, and written once for many", async () => {
  const history = new BrowserHistory(file);
  const id = history.record("https://example.com", "");
  history.title(id, " Loja\n da Praça ");
  history.record("http://localhost:5173/carrinho", "Carrinho");
  expect(existsSync(file)).toBe(false);
  await vi.waitFor(() => expect(stored().entries).toHaveLength(2));
  const reopened = new BrowserHistory(file);
  expect(reopened.list()).toMatchObject([
    { url: "http://localhost:5173/carrinho" },
    { url: "https://example.com/", title: "Loja  da Praça" },
  ]);
  expect(reopened.remove(String(id))).toBe(true);
  expect(reopened.remove(String(id))).toBe(false);
  expect(stored().entries).toHaveLength(1);
});

test.each([
  ["a long history", 1000, 10],
  ["a short history", 0, 20],
])("a page that changes all the time doesn't have %s written each time", (_, visits, most) => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const history = new BrowserHistory(file);
  for (let visit = 0; visit < visits; visit++) history.record(`https://a.b/${visit}${"x".repeat(1000)}`, "");
  const versions = new Set<number>();
  for (let second = 0; second < 60; second++) {
    history.title(history.record("https://a.b", ""), `(${second})`);
    vi.advanceTimersByTime(1000);
    versions.add(statSync(file).ino + statSync(file).mtimeMs);
  }
  expect(versions.size).toBeGreaterThan(2);
  expect(versions.size).toBeLessThan(most);
});

test("what is no web page, or bears a password, is not kept", () => {
  const history = new BrowserHistory(file);
  const refused = [
    "file:///a",
    "https://ana:x@example.com",
    "about:blank",
    `https://a.b/${"x".repeat(2048)}`,
  ];
  expect(refused.map((url) => history.record(url, ""))).toEqual([null, null, null, null]);
});

test("the oldest go first, and the file never outgrows what can be read again", () => {
  const history = new BrowserHistory(file);
  const title = "ç".repeat(512);
  for (let visit = 0; visit < 5001; visit++) history.record(`https://example.com/${visit}`, title, visit);
  history.dispose();
  const kept = new BrowserHistory(file).list();
  expect(kept.length).toBeGreaterThan(2000);
  expect(kept.length).toBeLessThan(5000);
  expect(kept[0]?.url).toBe("https://example.com/5000");
});

test("a file that can't be read is left alone until the person clears the history", () => {
  const text = '{"version": 2, "entries": []}';
  writeFileSync(file, text);
  const history = new BrowserHistory(file);
  expect(() => history.list()).toThrow(/formato inválido/);
  expect(history.record("https://example.com", "")).toBeNull();
  history.dispose();
  expect(readFileSync(file, "utf8")).toBe(text);
  history.clear();
  expect(history.list()).toEqual([]);
  expect(stored()).toEqual({ version: 1, entries: [] });
});
