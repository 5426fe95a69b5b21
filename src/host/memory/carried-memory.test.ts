/*
 * Checks that memories, defaults and sessions stored under two ports of the same gateway end up as
 * one. The old files are written by hand, and the result is read through the store, the session
 * registry and the folder itself.
 */
import { mkdirSync, readdirSync, realpathSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { temporaryStore } from "../files/temporary-folder.fixture.ts";
import { claimRegistryEntry, getEntry } from "../sessions/registry-store.ts";
import { carryOverPracticeMemory } from "./carried-memory.ts";
import { defaultsId, resolveMemoryScope, scopeId } from "./memory-scope.ts";
import { ProjectMemoryStore } from "./memory-store.ts";

test("the practice account has one memory, whatever port its gateway had", () => {
  const root = temporaryStore();
  const workspace = realpathSync(root);
  mkdirSync(join(root, "project-memory"));
  const store = (name: string, value: object) =>
    writeFileSync(join(root, "project-memory", `${name}.json`), JSON.stringify(value));
  const accountAt = (port: number) => ({
    endpoint: `http://127.0.0.1:${port}/api/v1/llm`,
    userId: "practice-user",
  });
  const ports = [22196, 30001];
  for (const port of ports) {
    const account = accountAt(port);
    const id = scopeId(workspace, account);
    const at = { createdAt: port, approvedAt: port, updatedAt: port, source: { kind: "manual" } };
    // Seven zeros and a port of five digits fill the last group of the id. The ids differ, so
    // neither entry may be dropped as a duplicate.
    const entry = { id: `00000000-0000-4000-8000-0000000${port}`, text: `port ${port}`, ...at };
    const scope = { ...account, id, workspace };
    store(id, { schemaVersion: 2, scope, enabledOverride: true, revision: 1, entries: [entry] });
    const defaults = defaultsId(account);
    store(`defaults-${defaults}`, { schemaVersion: 1, account, id: defaults, enabled: true, revision: 1 });
    const session = { cwd: workspace, title: "", createdAt: 1, updatedAt: 1, projectMemoryScopeId: id };
    expect(claimRegistryEntry(`s${port}`, session)).toBe(true);
  }

  carryOverPracticeMemory();
  // No stored file has this port, so the account must be found without regard to it.
  const scope = resolveMemoryScope(workspace, accountAt(25000));
  if (!scope) throw new Error("no scope");
  const { entries, defaultEnabled } = new ProjectMemoryStore().inspect(scope);
  // Sorted, since the order of joining follows the folder's listing.
  expect([entries.map(({ text }) => text).sort(), defaultEnabled]).toEqual([
    ["port 22196", "port 30001"],
    true,
  ]);
  expect(ports.map((port) => getEntry(`s${port}`)?.projectMemoryScopeId)).toEqual([scope.id, scope.id]);
  // Of four files, one scope and one defaults file remain, with no lock left behind.
  expect(readdirSync(join(root, "project-memory"))).toHaveLength(2);
});
