/*
 * Runs plugin hooks through a whole test engine: a fixture plugin declares a shell command, a fake
 * child ends its turn, and the tests read the resulting events. Each test gets its own plugin
 * store and host, with `pluginHooks` plugged in as the engine's `findHooks`. The helpers filter
 * everything the host has emitted so far, so their counts add up over the turns of a test.
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { setLanguage } from "../../../shared/language/ui-language.ts";
import { PluginFolder } from "../../plugins/plugin.fixture.ts";
import { TestEngine } from "../test-engine.fixture.ts";
import { pluginHooks } from "./lifecycle-hooks.ts";

setLanguage("en");
let plugins: PluginFolder;
let host: TestEngine;
beforeEach(() => {
  plugins = new PluginFolder();
  vi.stubEnv("VORQ_STORE_ROOT", plugins.store);
  host = new TestEngine({ extend: (engine) => ({ findHooks: pluginHooks(engine) }) });
});
afterEach(() => {
  host.close();
  vi.unstubAllEnvs();
});

const installHook = (command: string) =>
  plugins.install("tidy", { "hooks/hooks.json": { Stop: [{ type: "command", command }] } });
const cards = () => host.of("permission-asked").map(({ request }) => request);
const verdicts = () => host.of("tool-end").map(({ output, isError }) => [output, isError]);
/**
 * Polls, since a turn ends some time after the child has spoken. `times` counts from the start of
 * the test: the second turn that ends well needs 2, not 1.
 */
const ended = (status: string, times = 1) =>
  expect.poll(() => host.of("status").filter((event) => event.status === status)).toHaveLength(times);

test("a hook asks in every mode, once for the session, and again when its plugin changed", async () => {
  const installed = installHook("echo tidied");
  const { id, child } = await host.start({ permissionMode: "bypass" });
  child.say("done");
  await expect.poll(cards).toMatchObject([{ tool: "plugin_hook", title: "Allow hook from tidy@shop" }]);
  expect(cards()[0]?.description).toContain("Run TurnComplete in this workspace: echo tidied\nTimeout: 10s.");
  // The open question holds back the end of the turn, although the child has finished.
  expect(host.types()).not.toContain("done");
  await host.engine.replyPermission(id, cards()[0]?.id ?? "", "session");
  await ended("done");
  expect(verdicts()).toEqual([["tidy@shop (TurnComplete): success\ntidied\n", false]]);

  (await host.followUp(id, { permissionMode: "bypass" })).say("again");
  await ended("done", 2);
  expect(cards()).toHaveLength(1);

  // An empty extra file is enough: the declaration is the same, but the earlier grant no longer
  // covers the plugin.
  writeFileSync(join(installed, "new"), "");
  (await host.followUp(id, { permissionMode: "bypass" })).say("and again");
  await expect.poll(cards).toHaveLength(2);
  await host.engine.rejectPermission(id, cards()[1]?.id ?? "");
  await ended("done", 3);
  // A refusal is no failure: the turn still ends as done, and the result isn't marked as an error.
  expect(verdicts().at(-1)).toEqual(["tidy@shop (TurnComplete): untrusted", false]);
});

test("a hook that fails makes a good turn a failed one; a cancelled turn takes its question along", async () => {
  installHook("exit 1");
  const { id, child } = await host.start();
  child.say("done");
  await expect.poll(cards).toHaveLength(1);
  await host.engine.replyPermission(id, cards()[0]?.id ?? "", "once");
  await ended("error");
  expect(host.of("error")).toMatchObject([
    { message: "The TurnComplete hook from tidy@shop failed (failed)." },
  ]);

  (await host.followUp(id)).say("again");
  await expect.poll(cards).toHaveLength(2);
  await host.engine.cancel(id);
  await ended("cancelled");
  expect(host.of("permission-resolved").at(-1)).toMatchObject({ reply: "reject" });
  // Still the one error of the first turn: a hook that is stopped by a cancel adds none.
  expect(host.of("error")).toHaveLength(1);
});

test("hooks that are refused are told once in a session", async () => {
  plugins.install("tidy", { "hooks/hooks.json": { PreToolUse: [{ type: "command", command: "x" }] } });
  const notes = () => host.of("assistant-message").filter(({ synthetic }) => synthetic);
  const { id, child } = await host.start();
  child.say("done");
  await ended("done");
  (await host.followUp(id)).say("again");
  await ended("done", 2);
  expect(notes()).toMatchObject([{ text: expect.stringContaining("PreToolUse") }]);
  // Another session has another id, so the same note is told again: one for each session makes
  // two.
  (await host.start()).child.say("done");
  await ended("done", 3);
  expect(notes()).toHaveLength(2);
});
