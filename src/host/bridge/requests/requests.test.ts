/*
 * Sends requests through a whole Bridge and checks the answers as well as the pushes to the pages.
 * Each test gets its own gateway and a new folder, whose settings point to that gateway. The
 * pushes of a bridge gather in one array; kinds empties it while reading, so a check sees only
 * what came after the one before.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { type Gateway, startGateway } from "../../../../stand-ins/gateway/gateway.ts";
import { harnessExecutable } from "../../../../stand-ins/harness/executable.ts";
import type { BridgePush } from "../../../shared/protocol/bridge-push.ts";
import { DesktopAuthSession } from "../../account/desktop-auth-session.ts";
import { setLogSink } from "../../diagnostics/log.ts";
import { setHostEnvironment } from "../../environment/environment.ts";
import { temporaryStore } from "../../files/temporary-folder.fixture.ts";
import { listModelChoices } from "../../models/gateway-models.ts";
import { getSettings } from "../../settings/host-settings.ts";
import { Bridge } from "../bridge.ts";

let root: string;
let gateway: Gateway;
beforeEach(async () => {
  // Keeps the failures that the tests provoke out of the output.
  setLogSink(() => {});
  gateway = await startGateway();
  root = temporaryStore();
  store("settings.json", { language: "en", baseUrl: gateway.baseUrl });
});
afterEach(async () => {
  // Fails a test in which the gateway had something to complain about, even if the test's own
  // checks passed.
  expect(gateway.complaints).toEqual([]);
  await gateway.close();
});

/**
 * Replaces the whole file, so a test that adds an API key has to repeat the language and the
 * address. It must be called before startBridge when the bridge should begin with these settings.
 */
const store = (name: string, value: object) => writeFileSync(join(root, name), JSON.stringify(value));

function startBridge(options?: ConstructorParameters<typeof Bridge>[1]) {
  const pushes: BridgePush[] = [];
  const bridge = new Bridge((push) => void pushes.push(push), options);
  // Registered at once, so the bridge is also disposed of when a check fails.
  onTestFinished(() => bridge.dispose());
  return {
    bridge,
    pushes,
    // A second call right after the first gives an empty list. Within waitFor, each attempt also
    // drops the kinds that the attempt before it read.
    kinds: () => pushes.splice(0).map(({ kind }) => kind),
    ask: (method: string, params = {}) => bridge.handle(method, params) as Promise<Record<string, unknown>>,
  };
}

test("a key is stored only when the gateway takes it, and tells everybody", async () => {
  const { ask, kinds } = startBridge();
  // One request uses up this refusal, as the same route accepts the key further down.
  gateway.play({ route: "/models", status: 401, body: {} });
  await expect(ask("auth/useApiKey", { apiKey: "wrong" })).rejects.toThrow();
  expect(getSettings().apiKey).toBe("");
  expect(kinds()).toEqual([]);

  await expect(ask("auth/useApiKey", { apiKey: "not…key" })).rejects.toThrow("can't contain “…”");
  // Copied from a page that marks where the key may be broken.
  const { settings } = await ask("auth/useApiKey", { apiKey: " not-\u200ba-\u00adkey\ufeff " });
  // The blanks around the key are gone, and so are the zero-width space, the soft hyphen and the
  // byte order mark within and after it.
  expect(getSettings().apiKey).toBe("not-a-key");
  expect(settings).toMatchObject({ hasApiKey: true });
  // Pages learn that there is a key, but not which.
  expect(JSON.stringify(settings)).not.toContain("not-a-key");
  const told = ["sessions-changed", "auth-changed", "settings-changed"];
  // The order doesn't matter here, nor do further kinds; a later test checks the order.
  expect(kinds()).toEqual(expect.arrayContaining(told));
  expect(await ask("settings/testConnection")).toMatchObject({ ok: true, models: expect.anything() });
  // The budgets are read without holding up the answer, so their push may come later.
  await vi.waitFor(() => expect(kinds()).toContain("budgets-changed"));
});

test("a sign-in shows its code, and names the account until the sign-out", async () => {
  // Cuts each wait of the sign-in to a millisecond.
  const auth = new DesktopAuthSession({ sleep: () => wait(1) });
  const { ask, pushes } = startBridge({ auth });
  // Unlike kinds, this leaves the pushes in place, so the last element is the newest state at any
  // time.
  const shown = () => pushes.flatMap((push) => (push.kind === "auth-changed" ? push.state : []));
  await ask("auth/begin");
  // The request is answered before the sign-in is through, so the approval has to wait until a
  // code is shown.
  await vi.waitFor(() => expect(shown().at(-1)).toMatchObject({ userCode: expect.stringMatching(/./) }));
  gateway.approveSignIn();
  await vi.waitFor(() => expect(shown().at(-1)).toMatchObject({ revision: 1, user: { name: "Practice" } }));
  expect(await ask("auth/status")).toEqual({ state: shown().at(-1) });
  // Without an API key the session is checked instead, and the answer has no list of models.
  expect(await ask("settings/testConnection")).toEqual({ ok: true });
  await ask("auth/signOut");
  expect(await ask("auth/status")).toMatchObject({ state: { user: null } });
  expect(await ask("settings/testConnection")).toMatchObject({ ok: false });
});

test("the sessions that another account may see are told before the account", async () => {
  store("settings.json", { language: "en", baseUrl: gateway.baseUrl, apiKey: "practice-key" });
  const { bridge, ask, kinds } = startBridge();
  // Further changes soon after this one are reported with a delay.
  bridge.sessionsChanged();
  // Drops the push of the change above, so that what follows comes from the sign-out.
  kinds();
  await ask("auth/signOut");
  // The sessions come first although their push would be due for a delay at this moment.
  expect(kinds().slice(0, 2)).toEqual(["sessions-changed", "auth-changed"]);
});

test("only a change of account is told as one", async () => {
  store("settings.json", { language: "en", baseUrl: gateway.baseUrl, apiKey: "not-a-key" });
  const { ask, pushes, kinds } = startBridge();
  await ask("settings/save", { settings: { theme: "dark" } });
  expect(kinds()).toEqual(["settings-changed"]);
  // An unknown mode becomes "auto", and the theme saved before stays, as a patch changes only its
  // own fields.
  expect(await ask("settings/patchPermissionMode", { permissionMode: "root" })).toMatchObject({
    settings: { permissionMode: "auto", theme: "dark" },
  });
  expect(await ask("settings/patchLanguage", { language: "tlh" })).toMatchObject({
    settings: { language: "en" },
  });
  // Empties the array that the bridge goes on filling.
  pushes.length = 0;
  // A key belongs to its gateway, so a new address removes it and counts as a change of account.
  await ask("settings/save", { settings: { baseUrl: "https://elsewhere.invalid" } });
  expect(kinds()).toContain("auth-changed");
  expect(getSettings().apiKey).toBe("");
});

test("another usual model also answers in conversations that are open", async () => {
  store("settings.json", { language: "en", baseUrl: gateway.baseUrl, apiKey: "practice-key" });
  // Lets the agent run the test executable until the test is over.
  vi.stubEnv("VORQ_HARNESS_BIN", await harnessExecutable());
  onTestFinished(() => void vi.unstubAllEnvs());
  const { ask, pushes } = startBridge();
  // Sends a prompt, waits for the end of the turn and returns the model named in the last request
  // for a response.
  const answered = async (prompt: string, draftId: string, params = {}) => {
    // Without this, the done event of the turn before would end the wait at once.
    pushes.splice(0);
    const { sessionId } = await ask("agent/start", { draftId, cwd: root, prompt, ...params });
    const isDone = (push: BridgePush) => push.kind === "agent-event" && push.event.type === "done";
    // The turn has to start a process first, which can take longer than the usual second.
    await vi.waitFor(() => expect(pushes.some(isDone)).toBe(true), { timeout: 10_000 });
    const asked = gateway.requests.filter(({ path }) => path.endsWith("/responses"));
    return { sessionId, model: JSON.parse(asked.at(-1)?.body.toString() ?? "").model };
  };
  const { sessionId, model } = await answered("hello", "draft");
  // Leaves out the model that has just answered, so the next answer shows whether the change
  // arrived.
  const others = (await listModelChoices()).map(({ id }) => id).filter((id) => id !== model);
  await ask("settings/save", { settings: { model: others[0] } });
  // The session's id and the next turn index continue the same conversation instead of starting
  // another.
  expect((await answered("again", "draft", { sessionId, turnIndex: 1 })).model).toBe(others[0]);
});

test("a gateway that does not answer leaves the models of one's own", async () => {
  store("settings.json", { language: "en", baseUrl: gateway.baseUrl, apiKey: "not-a-key" });
  const { ask, kinds } = startBridge();
  const provider = {
    name: "Acme",
    baseUrl: "https://acme.example",
    api: "openai-responses",
    models: [{ id: "fast", name: "Fast", contextWindow: 1000, maxTokens: 100 }],
  };
  await ask("harness/providers/save", { provider });
  // Saving a provider refreshes the models without being asked; this waits for that push, so it
  // can't be mistaken for one of the failed list below.
  await vi.waitFor(() => expect(kinds()).toEqual(["models-changed"]));
  gateway.play({ route: "/models", status: 500, body: {} });
  // With force the gateway is asked again and fails, and the answer still has the provider's
  // model.
  expect(await ask("models/list", { force: true })).toEqual({
    models: [],
    localModels: [expect.stringMatching(/^user-acme-.*\/fast$/)],
  });
  // The failed list reaches only the asker, so other pages keep what they have.
  expect(kinds()).toEqual([]);
});

test("models that the account gets while the workbench stays open are told", async () => {
  store("settings.json", { language: "en", baseUrl: gateway.baseUrl, apiKey: "practice-key" });
  const { ask, pushes } = startBridge();
  const { models } = await ask("models/list", { force: true });
  gateway.play({ route: "/models", body: { data: [{ id: "new", model_type: "llm" }] } });
  // Sets the clock two hours ahead, 2 × 60 × 60,000 = 7,200,000 ms, and stops it there, so that
  // the list counts as old. The inner Date.now still gives the true time, as the spy has no other
  // value yet.
  vi.spyOn(Date, "now").mockReturnValue(Date.now() + 2 * 60 * 60_000);
  // The old list is answered once more, and the new one follows as a push.
  expect(await ask("models/list")).toMatchObject({ models });
  await vi.waitFor(() => expect(pushes.at(-1)).toMatchObject({ kind: "models-changed", models: ["new"] }));
});

test("sessions are placed, and those of others can't be reached", async () => {
  const shop = join(root, "shop");
  mkdirSync(shop);
  // The scope id of somebody else is what keeps this session out of reach.
  const theirs = { cwd: shop, title: "Theirs", projectMemoryScopeId: "somebody" };
  store("sessions.json", { mine: { cwd: shop, title: "Mine" }, theirs });
  const { ask, pushes } = startBridge();
  await ask("sessions/setArchived", { sessionId: "mine", archived: true });
  // The one withheld is theirs; mine is missing only because it is archived.
  expect(await ask("sessions/list")).toEqual({ sessions: [], withheld: 1 });
  await ask("sessions/setPinned", { sessionId: "mine", pinned: true });
  // Pinning has also brought the session back from the archive.
  expect(await ask("sessions/list")).toMatchObject({ sessions: [{ id: "mine", pinned: true }] });
  // The second change comes soon after the first, so its push is delayed.
  await vi.waitFor(() => expect(pushes).toHaveLength(2));
  expect(pushes[1]).toMatchObject({ kind: "sessions-changed", sessions: [{ id: "mine", pinned: true }] });
  await expect(ask("sessions/setPinned", { sessionId: "gone" })).rejects.toThrow("Session not found.");
  await expect(ask("sessions/setPinned", { sessionId: "theirs" })).rejects.toThrow("another account");
  // A string would also match a part of the message; the anchored pattern wants all of it.
  await expect(ask("sessions/contextCandidates", { scope: "all" })).rejects.toThrow(
    /^Invalid task reference scope$/,
  );
});

test("files are searched within limits, and a chosen folder is remembered", async () => {
  const searchFiles = vi.fn(async () => []);
  // The first pick is a .git folder, the second is none, as when the dialog is closed.
  const chosen = [join(root, ".git"), undefined];
  setHostEnvironment({ searchFiles, pickFolder: async () => chosen.shift() });
  onTestFinished(() => setHostEnvironment({}));
  const { ask } = startBridge();
  for (const limit of [0, 1000, 2.7, undefined]) await ask("workspace/searchFiles", { limit, cwd: root });
  // The limits are held between 1 and 200: 0 becomes 1, 1000 becomes 200, 2.7 is cut to 2, and a
  // missing one is 50.
  expect(searchFiles.mock.calls).toEqual([1, 200, 2, 50].map((limit) => ["", root, limit]));
  // Choosing the .git folder gives the project folder that contains it.
  expect(await ask("workspace/pickFolder")).toEqual({ path: root });
  expect(await ask("workspace/pickFolder")).toEqual({});
  // The pick without a folder has added nothing.
  expect(await ask("workspace/recents")).toEqual({ dirs: [root] });
  expect(await ask("git/info", { cwd: root })).toEqual({});
  await expect(ask("workspace/reviewChanges", { file: {} })).rejects.toThrow("parameter: file.path.");
});
