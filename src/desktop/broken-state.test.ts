import { existsSync, mkdirSync, readdirSync, readFileSync, utimesSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { saveCustomMcpServer } from "../host/connectors/servers/server-registry.ts";
import { storedTurns } from "../host/engine/records/turn-log.ts";
import { temporaryStore } from "../host/files/temporary-folder.fixture.ts";
import { readHarnessProviderRegistry, saveHarnessProvider } from "../host/models/custom-providers.ts";
import {
  attachmentDir,
  attachmentFolders,
  claimAttachments,
  restoreAttachmentOwners,
  sweepAttachments,
} from "../host/sessions/attachments/attachment-owners.ts";
import { readSessionChapters, setSessionChapter } from "../host/sessions/kept/session-chapters.ts";
import { readSessionNames, setSessionName } from "../host/sessions/kept/session-names.ts";
import {
  claimRegistryEntry,
  readRegistry,
  replaceRegistryEntry,
  saveRegistry,
} from "../host/sessions/registry-store.ts";
import { restoreSessionList } from "../host/sessions/restored-list.ts";
import { getSettings, saveSettings } from "../host/settings/host-settings.ts";
import { setAsideBrokenState } from "../host/state/broken-state.ts";
import { WorkflowStore } from "../host/workflows/workflow-store.ts";
import { createScheduledTaskStore } from "./schedules/tasks/task-store.ts";
import { createWhiteboardStore } from "./whiteboard/whiteboard-store.ts";

test("a state file without its text takes no other along, can be written again, and is kept", async () => {
  const root = temporaryStore();
  const listed = () => [...readRegistry()].map(([id, { cwd, title }]) => ({ id, cwd, title }));
  const boards = createWhiteboardStore({ root: () => root });
  const tasks = createScheduledTaskStore({ root: () => root });
  const task = { prompt: "look", projectPath: null, model: "", permissionMode: "auto" as const };
  const schedule = { frequency: "hourly" as const, minute: 0 };
  const provider = { name: "Own", baseUrl: "https://example.com", api: "openai-responses" as const };
  const models = [{ id: "own", name: "", contextWindow: 100_000, maxTokens: 1000 }];
  const workflows = new WorkflowStore(root);
  const workflow = { schemaVersion: 1, name: "check", description: "", parameters: {}, maxParallel: 1 };
  const steps = ["review", "fix", "verify"].map((kind) => ({ id: kind, kind, agent: "a", assignment: "b" }));
  const kinds: [string, write: () => unknown, read: () => unknown][] = [
    ["settings.json", () => saveSettings({ model: "atlas" }), () => getSettings().model],
    ["session-names.json", () => setSessionName("a", "Mine"), () => [...readSessionNames()]],
    [
      "session-chapters.json",
      () => setSessionChapter("a", { turnIndex: 0 }, "mark"),
      () => readSessionChapters("a").map(({ title }) => title),
    ],
    [
      "mcp.json",
      () => saveCustomMcpServer("docs", { command: "docs" }),
      () => readFileSync(join(root, "mcp.json"), "utf8"),
    ],
    [
      "harness-providers.json",
      () => saveHarnessProvider({ ...provider, apiKey: "k", clearApiKey: false, models }),
      () => readHarnessProviderRegistry().providers.map(({ name }) => name),
    ],
    [
      "scheduled-tasks.json",
      () => tasks.saveTask({ ...task, name: "Errors", timezone: "UTC", enabled: true, schedule }),
      () => tasks.listTasks().map(({ name }) => name),
    ],
    [
      "whiteboards",
      () => boards.saveWhiteboard("a", 0, { title: "Plan", blocks: [] }),
      () => boards.readWhiteboard("a").title,
    ],
    [
      "workflows-check.json",
      () => workflows.saveDefinition({ ...workflow, steps }),
      () => workflows.listDefinitions().map(({ name }) => name),
    ],
    ["attachments-.owners.json", () => claimAttachments("draft", "a"), () => attachmentFolders("a")],
  ];
  const readAll = () => kinds.map(([, , read]) => read());

  const conversations = join(root, "harness/sessions");
  mkdirSync(conversations, { recursive: true });
  for (const id of ["a", "b"]) {
    const file = join(conversations, `${id}.jsonl`);
    const message = { role: "user", content: `request ${id}` };
    const lines = [
      { type: "session", id, cwd: root },
      { type: "message", id: "m", message },
    ];
    writeFileSync(file, lines.map((line) => `${JSON.stringify(line)}\n`).join(""));
    const entry = { cwd: root, title: `request ${id}`, createdAt: 1, updatedAt: 1 };
    claimRegistryEntry(id, { ...entry, raw: { ompSessionFile: file } });
  }
  for (const [, write] of kinds) write();
  const [before, sessions] = [readAll(), listed()];
  expect(sessions).toHaveLength(2);

  const damages: ((text: string) => string)[] = [
    () => "",
    (text) => text.slice(0, text.length / 2),
    (text) => "\0".repeat(text.length),
  ];
  const states = readdirSync(root, { recursive: true, encoding: "utf8" }).filter((name) =>
    name.endsWith(".json"),
  );
  expect(states.length).toBe(kinds.length + 1);
  for (const state of states) {
    for (const damage of damages) {
      const left = damage(readFileSync(join(root, state), "utf8"));
      writeFileSync(join(root, state), left);
      expect(setAsideBrokenState()).toEqual([state]);
      expect(existsSync(join(root, state))).toBe(false);
      const [kept = ""] = readdirSync(join(root, "broken")).sort().slice(-1);
      expect(readFileSync(join(root, "broken", kept), "utf8")).toBe(left);
      await restoreSessionList();
      expect(listed()).toEqual(sessions);
      kinds.find(([name]) => kept.includes(name))?.[1]();
      expect(readAll(), state).toEqual(before);
    }
  }
  expect(setAsideBrokenState()).toEqual([]);
});

test("the list comes back with what only it knew, and without what was deleted", async () => {
  const root = temporaryStore();
  const remote = {
    cwd: root,
    title: "Elsewhere",
    createdAt: 1,
    updatedAt: 1,
    harness: "vorq-cloud" as const,
  };
  claimRegistryEntry("cloud", { ...remote, projectMemoryScopeId: "scope" });
  claimRegistryEntry("gone", { ...remote, title: "Secret" });
  saveRegistry({}, ["gone"]);
  mkdirSync(join(root, "harness/sessions"), { recursive: true });
  writeFileSync(join(root, "sessions.json"), "");
  setAsideBrokenState();
  await restoreSessionList();
  expect([...readRegistry()]).toMatchObject([
    ["cloud", { projectMemoryScopeId: "scope", title: "Elsewhere" }],
  ]);
});

test("sessions begun after a backup are there when it brings back its list, and so are their pictures", async () => {
  const root = temporaryStore();
  const conversations = join(root, "harness/sessions");
  mkdirSync(conversations, { recursive: true });
  const converse = (id: string) => {
    const file = join(conversations, `${id}.jsonl`);
    const message = { role: "user", content: `look\n- ${join(attachmentDir("draft"), "1.png")}` };
    const lines = [
      { type: "session", id, cwd: root },
      { type: "message", message },
    ];
    writeFileSync(file, lines.map((line) => `${JSON.stringify(line)}\n`).join(""));
    return { cwd: root, title: id, createdAt: 1, updatedAt: 1, raw: { ompSessionFile: file } };
  };
  claimRegistryEntry("old", converse("old"));
  mkdirSync(attachmentDir("draft"), { recursive: true });
  writeFileSync(join(root, "attachments/.owners.json"), "{}");
  const backup = readFileSync(join(root, "sessions.json"));
  claimRegistryEntry("new", converse("new"));
  storedTurns().begin("new", 0, {});
  converse("left-by-an-agent");
  // A kill in the middle of an edit of an earlier request leaves what that has replaced.
  claimRegistryEntry("replaced", converse("replaced"));
  replaceRegistryEntry("replaced", "edited", converse("edited"));
  storedTurns().begin("replaced", 0, {});
  await restoreSessionList();
  expect([...readRegistry().keys()]).toEqual(["old", "new", "edited"]);
  saveRegistry({}, ["edited"]);
  await restoreSessionList();
  expect([...readRegistry().keys()]).toEqual(["old", "new"]);

  writeFileSync(join(root, "sessions.json"), backup);
  await restoreSessionList();
  await restoreAttachmentOwners();
  expect([...readRegistry().keys()]).toEqual(["old", "new"]);
  expect(attachmentFolders("new")).toContain(attachmentDir("draft"));
});

test("the pictures of old sessions stay when it is lost to whom they belong", async () => {
  const root = temporaryStore();
  const conversation = join(root, "a.jsonl");
  const entry = { cwd: root, title: "", createdAt: 1, updatedAt: 1 };
  claimRegistryEntry("a", { ...entry, raw: { ompSessionFile: conversation } });
  const old = Date.now() / 1000 - 40 * 86_400;
  for (const key of ["draft", "nobody's"]) {
    mkdirSync(attachmentDir(key), { recursive: true });
    utimesSync(attachmentDir(key), old, old);
  }
  const content = `look\n- ${join(attachmentDir("draft"), "1.png")}`;
  writeFileSync(conversation, JSON.stringify({ type: "message", message: { role: "user", content } }));
  claimAttachments("draft", "a");
  const before = attachmentFolders("a");

  writeFileSync(join(root, "attachments/.owners.json"), "");
  expect(setAsideBrokenState()).toEqual(["attachments/.owners.json"]);
  await restoreAttachmentOwners();
  expect(attachmentFolders("a").toSorted()).toEqual(before.toSorted());
  expect(sweepAttachments()).toBe(1);
  expect(existsSync(attachmentDir("draft"))).toBe(true);
});
