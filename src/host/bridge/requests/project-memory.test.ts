/*
 * Tests the memory requests with a store in a temporary folder, where settings and sessions are
 * plain JSON files. start makes the handlers for one fixed user, and ask calls a handler by its
 * name. The first test carries the revision of each answer into the next change, and the second
 * collects the reasons for which there is no memory.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, expect, test, vi } from "vitest";
import { setLanguage } from "../../../shared/language/ui-language.ts";
import type { JsonRecord } from "../../../shared/text/json-values.ts";
import { temporaryStore } from "../../files/temporary-folder.fixture.ts";
import { projectMemoryAccountReader } from "../../memory/memory-account.ts";
import { ProjectMemoryStore } from "../../memory/memory-store.ts";
import { projectMemoryHandlers } from "./project-memory.ts";

let root: string;
let shop: string;
beforeEach(() => {
  setLanguage("en");
  root = temporaryStore();
  shop = join(root, "shop");
  mkdirSync(shop);
});

const user = { id: "u", email: "", name: "" };

function start(sessionCookieHeader = "cookie") {
  const settings = { baseUrl: "https://gateway.example", sessionCookieHeader, sessionUser: user };
  // Each call writes over settings.json in the same folder, so a second start within a test
  // replaces the settings of the first.
  writeFileSync(join(root, "settings.json"), JSON.stringify(settings));
  const changed = vi.fn();
  const store = new ProjectMemoryStore();
  const account = projectMemoryAccountReader(() => user);
  const handlers: Record<string, (params: JsonRecord) => unknown> = projectMemoryHandlers({
    account,
    store: () => store,
    changed,
  });
  // The shop folder is the default, which params can replace. The handlers are synchronous, so a
  // refusal is thrown by the call and not by a promise.
  const ask = (method: string, params: JsonRecord = {}) =>
    handlers[method]?.({ cwd: shop, ...params }) as { state: JsonRecord; reason?: string };
  return { ask, changed };
}

test("a preference is changed only by who saw the latest", () => {
  const { ask, changed } = start();
  // Turns a state that a page has seen into the parameters that prove it.
  const guard = ({ scope, revision }: JsonRecord) => ({
    expectedScopeId: (scope as { id: string }).id,
    expectedRevision: revision,
  });
  // Kept from before both changes, to serve as the outdated guard further down.
  const seen = guard(ask("memory/list").state);
  const enabled = ask("memory/setEnabled", { ...seen, enabled: true }).state;
  const { state } = ask("memory/save", { ...guard(enabled), text: "Use tabs" });
  expect(state).toMatchObject({ enabled: true, entries: [{ text: "Use tabs" }] });
  expect(changed).toHaveBeenCalledTimes(2);

  // This guard is well formed, so it is the store that refuses its old revision. The next call has
  // no guard at all and already fails in scopeGuard.
  expect(() => ask("memory/clear", seen)).toThrow();
  expect(() => ask("memory/clear")).toThrow("Refresh project memory before changing it.");
  expect(() => ask("memory/save", { ...guard(state), text: 7 })).toThrow("Invalid memory preference.");
  expect(() => ask("memory/setEnabled", guard(state))).toThrow("Choose whether to enable memory.");
  // Four refusals later, the state and the number of reported changes are as before.
  expect(ask("memory/list").state).toEqual(state);
  expect(changed).toHaveBeenCalledTimes(2);
});

test("who can't have a memory is told why", () => {
  const sessions = {
    here: { cwd: shop, title: "" },
    cloud: { cwd: shop, title: "", harness: "vorq-cloud" },
    elsewhere: { cwd: root, title: "" },
    bound: { cwd: shop, title: "", projectMemoryScopeId: "other" },
  };
  writeFileSync(join(root, "sessions.json"), JSON.stringify(sessions));
  const { ask } = start();
  const reason = (params: JsonRecord) => ask("memory/list", params).reason;
  expect(reason({ sessionId: "here" })).toBeUndefined();
  for (const sessionId of ["", "gone", "cloud", "elsewhere", "bound"]) {
    // The pair puts the session's id into the message of a failed comparison.
    expect([sessionId, reason({ sessionId })]).toEqual([sessionId, "unsupported"]);
  }
  // A blank path, a relative one and a folder that doesn't exist all count as no project.
  for (const cwd of [" ", "shop", join(root, "gone")]) expect(reason({ cwd })).toBe("project");

  const withKey = start("");
  expect(withKey.ask("memory/list").reason).toBe("sign-in");
  expect(withKey.ask("memory/defaults")).toEqual({ state: null, reason: "sign-in" });
  expect(() => withKey.ask("memory/setDefaults")).toThrow("Memory requires a verified account. Sign in");
  expect(() => withKey.ask("memory/clear")).toThrow("a verified account and a local project");
});
