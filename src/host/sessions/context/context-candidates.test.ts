import { mkdirSync, symlinkSync, unlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, expect, test } from "vitest";
import { temporaryStore } from "../../files/temporary-folder.fixture.ts";
import { setSessionName } from "../kept/session-names.ts";
import { readSessionContextCandidates, type SessionContextSearch } from "./context-candidates.ts";

let root: string;
let stored: Record<string, object>;
beforeEach(() => {
  root = temporaryStore();
  for (const folder of ["shop", "blog"]) mkdirSync(join(root, folder));
  stored = {};
});

function addSession(id: string, folder: string, updatedAt: number, more = {}): void {
  const ompSessionFile = join(root, `${id}.jsonl`);
  writeFileSync(ompSessionFile, "");
  stored[id] = { cwd: join(root, folder), title: `Task ${id}`, updatedAt, ompSessionFile, ...more };
  writeFileSync(join(root, "sessions.json"), JSON.stringify(stored));
}

const offered = (search: SessionContextSearch, canRead?: () => boolean) =>
  readSessionContextCandidates(search, canRead).map(({ id }) => id);

test("the current folder comes first, also through a link, and never the session itself", () => {
  symlinkSync(join(root, "shop"), join(root, "link"));
  addSession("caller", "shop", 9);
  addSession("old", "link", 1);
  addSession("new", "blog", 8);
  addSession("newer", "blog", 9);
  expect(offered({ sessionId: "caller" })).toEqual(["old", "newer", "new"]);
  expect(offered({ sessionId: "caller", scope: "workspace" })).toEqual(["old"]);
  expect(offered({ cwd: join(root, "blog"), scope: "workspace" })).toEqual(["newer", "new"]);
  expect(offered({ scope: "workspace" })).toEqual([]);
});

test("what can't be read here is not offered, and a session that isn't here is offered nothing", () => {
  addSession("here", "shop", 1);
  addSession("child", "shop", 2, { subagent: { runId: "r", parentSessionId: "here", parentTurnId: "t" } });
  addSession("cloud", "shop", 3, { harness: "vorq-cloud" });
  addSession("no-folder", "gone", 4);
  addSession("no-transcript", "shop", 5);
  addSession("bound", "shop", 6, { projectMemoryScopeId: "somebody" });
  unlinkSync(join(root, "no-transcript.jsonl"));
  expect(offered({})).toEqual(["here"]);
  expect(offered({}, () => true)).toEqual(["bound", "here"]);
  for (const sessionId of ["child", "cloud", "bound"]) expect(offered({ sessionId })).toEqual([]);
});

test("the filter finds the given name, the folder and the id in any case, with and without accents", () => {
  addSession("abc", "shop", 2);
  addSession("xyz", "blog", 1);
  setSessionName("abc", "Ação de login");
  expect(readSessionContextCandidates({ query: " AÇÃO " })).toEqual([
    { id: "abc", title: "Ação de login", cwd: join(root, "shop"), updatedAt: 2 },
  ]);
  expect(offered({ query: "acao" })).toEqual(["abc"]);
  expect(offered({ query: "task abc" })).toEqual([]);
  expect(offered({ query: "/BLOG" })).toEqual(["xyz"]);
  expect(offered({ query: "XYZ" })).toEqual(["xyz"]);
});

test("one folder gives twenty sessions at most, and those that are gone don't count", () => {
  for (let index = 0; index < 22; index++) addSession(`s${index}`, "shop", 100 + index);
  addSession("other", "blog", 1);
  unlinkSync(join(root, "s21.jsonl"));
  const ids = offered({});
  expect(ids).toHaveLength(21);
  expect([ids[0], ids[19], ids[20]]).toEqual(["s20", "s1", "other"]);
});
