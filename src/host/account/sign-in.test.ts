/*
 * Runs the window's account session against a local gateway and a real settings file, both new for
 * each test. A test steers the outcome through faults played by the gateway, through its own
 * openExternal or sleep, and through the simulated clock; then it looks at the snapshot, the file
 * and the gateway's list of requests. The file starts with the API key "old", so finding that key
 * afterwards shows that a failed attempt stored nothing. The gateway's complaints are checked
 * after each test, which can therefore fail even when its own expectations held.
 */
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import { type Gateway, startGateway } from "../../../stand-ins/gateway/gateway.ts";
import { setLanguage } from "../../shared/language/ui-language.ts";
import { setLogSink } from "../diagnostics/log.ts";
import { writePrivateFile } from "../files/private-file.ts";
import { temporaryFolder } from "../files/temporary-folder.fixture.ts";
import { desktopCredentialExpectation } from "../settings/desktop-credentials.ts";
import { getDesktopSettings, saveDesktopSettings } from "../settings/desktop-settings.ts";
import { saveApiKey } from "../settings/host-settings.ts";
import { DesktopAuthSession } from "./desktop-auth-session.ts";

// With spy, the real functions keep working, and a single call can still be made to fail, as the
// test of a refused sign-out does.
vi.mock("../files/private-file.ts", { spy: true });

const practiceUser = {
  id: "practice-user",
  email: "practice@localhost",
  name: "Practice",
  organization: { id: "practice-organization", name: "Practice" },
  team: { id: "practice-team", name: "Practice" },
};

let folder: string;
let file: string;
let gateway: Gateway;
let clock: number;
/**
 * Reads the file anew on each call, so the tests judge what is on disk and not what a session
 * remembers.
 */
const stored = () => JSON.parse(readFileSync(file, "utf8"));
/**
 * Counts from the start of the gateway, sign-in included; tests that care about later requests
 * take a count first and compare the growth.
 */
const asked = (action: string) => gateway.requests.filter(({ path }) => path.endsWith(`/${action}`)).length;

/** The person's decision comes as soon as the page opens, and waits between polls use a simulated clock. */
const dependencies = {
  // The result of the approval also serves as the answer that a browser has opened.
  openExternal: async () => gateway.approveSignIn(),
  // The clock moves by the whole pause while only about a millisecond really passes, so ten
  // minutes of polling take little time.
  sleep: async (milliseconds: number) => {
    clock += milliseconds;
    await wait(1);
  },
  now: () => clock,
};

beforeEach(async () => {
  folder = temporaryFolder();
  file = join(folder, "settings.json");
  vi.stubEnv("VORQ_STORE_ROOT", folder);
  setLanguage("en");
  setLogSink(() => {});
  clock = 1_000_000;
  gateway = await startGateway();
  // Written after the gateway has started, because its address is known only then.
  writeFileSync(file, JSON.stringify({ baseUrl: gateway.baseUrl, apiKey: "old" }));
});

afterEach(async () => {
  await gateway.close();
  vi.unstubAllEnvs();
  setLanguage("pt-BR");
  setLogSink();
  // Comes last, so that a complaint fails the test only after environment, language and log are
  // back to normal for the next one.
  expect(gateway.complaints).toEqual([]);
});

/**
 * Waits for the end of an attempt, not for its success, so callers look at the error themselves.
 * signingIn must already be true when this is called, or the first look would end the wait.
 */
const atRest = (auth: DesktopAuthSession) =>
  expect.poll(() => auth.snapshot().signingIn, { interval: 5 }).toBe(false);

async function signedInDesktop(): Promise<DesktopAuthSession> {
  const auth = new DesktopAuthSession(dependencies);
  auth.beginSignIn();
  await atRest(auth);
  // A new session counts from revision 0, so 1 means that the account changed exactly once.
  expect(auth.snapshot()).toMatchObject({ error: null, revision: 1 });
  return auth;
}

describe("the window's sign-in", () => {
  test("shows the code, stores the account with organization and team, and survives a restart", async () => {
    const auth = new DesktopAuthSession(dependencies);
    const states: unknown[] = [];
    // The code differs from run to run, so only its presence is recorded.
    auth.onChange(({ userCode, verificationUrl }) => states.push([userCode !== "", verificationUrl]));
    auth.beginSignIn();
    await atRest(auth);
    // The whole list is compared: start, code on show, end. One more or one fewer notification
    // fails the test.
    expect(states).toEqual([
      [false, ""],
      [true, `${gateway.origin}/device`],
      [false, ""],
    ]);
    // An exact comparison, so the API key "old" must have gone when the session was stored.
    expect(stored()).toEqual({
      baseUrl: gateway.baseUrl,
      sessionOrigin: gateway.origin,
      sessionCookieHeader: expect.stringMatching(/^better-auth\.session_token=practice-/),
      sessionUser: practiceUser,
    });
    expect(auth.validatedSessionUser()).toEqual(practiceUser);

    // A second object over the same file acts as the restarted program. It finds the stored
    // account but has not confirmed it, hence null until the refresh.
    const restarted = new DesktopAuthSession(dependencies);
    expect(restarted.validatedSessionUser()).toBeNull();
    const before = asked("get-session");
    // Two refreshes at the same time must share one request, which the count below proves.
    await Promise.all([restarted.refreshPersistedSession(), restarted.refreshPersistedSession()]);
    expect(asked("get-session")).toBe(before + 1);
    expect(restarted.validatedSessionUser()).toEqual(practiceUser);
  });

  test("polls until the person has decided, slower when told so, and no longer than the code lives", async () => {
    const pauses: number[] = [];
    const sleep = (milliseconds: number) => {
      // push answers the new length, so the approval comes during the third pause, just before the
      // third poll. It happens once, since the list keeps growing through the second attempt.
      if (pauses.push(milliseconds) === 3) gateway.approveSignIn();
      return dependencies.sleep(milliseconds);
    };
    const slowDown = { route: "/device/token", status: 400, body: { error: "slow_down" } };
    gateway.play(slowDown);
    const auth = new DesktopAuthSession({ ...dependencies, sleep, openExternal: async () => true });
    auth.beginSignIn();
    await atRest(auth);
    // The first poll is told to slow down, which turns 1 second into 6. The second finds the
    // decision still pending and leaves the interval alone.
    expect(pauses).toEqual([1000, 6000, 6000]);
    expect(auth.snapshot().error).toBeNull();

    // More refusals than the code's lifetime has room for, so only expiry can end this attempt.
    gateway.play({ ...slowDown, times: 99 });
    auth.beginSignIn();
    await atRest(auth);
    expect(auth.snapshot().errorKind).toBe("expired-code");
    const later = pauses.slice(3);
    expect(Math.max(...later)).toBe(60_000);
    // The pauses are 1, 6, 11 and so on to 56 seconds, 342 in all, then four of 60 and a last one
    // cut to 18: together exactly 600.
    expect(later.reduce((sum, pause) => sum + pause)).toBe(600_000);
  });

  // Each row gives a fault in the token answer, the expected kind and a piece of the message. Both
  // cookie rows carry a usable access_token and must fail all the same, because session_cookie
  // takes precedence. A semicolon separates cookies in a Cookie header, so "a; b=c" would be read
  // as two.
  test.each([
    [
      "a refusal",
      { body: { error: "access_denied" }, status: 400 },
      "denied",
      "The sign-in request was denied",
    ],
    [
      "a cookie that would be two",
      { body: { access_token: "a", session_cookie: "a; b=c" } },
      "generic",
      "Couldn't complete",
    ],
    [
      "a cookie that could not be kept",
      { body: { access_token: "a", session_cookie: "c".repeat(16_384) } },
      "generic",
      "Couldn't complete",
    ],
    ["a broken connection", { cutAfterBytes: 0 }, "generic", "Couldn't complete sign-in."],
  ])("%s", async (_, fault, errorKind, message) => {
    // The played answer replaces the token, although the default openExternal approves the
    // sign-in.
    gateway.play({ route: "/device/token", ...fault });
    const auth = new DesktopAuthSession(dependencies);
    auth.beginSignIn();
    await atRest(auth);
    const state = auth.snapshot();
    expect(state.errorKind).toBe(errorKind);
    expect(state.error).toContain(message);
    expect(stored().apiKey).toBe("old");
  });

  test("goes on without scopes that the server doesn't know, and says why another refusal came", async () => {
    const code = { route: "/device/code", status: 400 };
    // Played once, so the second request, without scopes, gets a normal answer.
    gateway.play({ ...code, body: { error: "invalid_scope" } });
    await signedInDesktop();
    const scopes = gateway.requests
      .filter(({ path }) => path.endsWith("/device/code"))
      .map(({ body }) => JSON.parse(String(body)).scope);
    // The second body has no scope field, which reads as undefined after parsing.
    expect(scopes).toEqual(["read:sandbox write:sandbox", undefined]);

    // The description is longer than the limit of 200 for each part, so 100 characters must be
    // missing from the message while "closed" stays whole.
    gateway.play({ ...code, body: { error: "closed", error_description: "x".repeat(300) } });
    const auth = new DesktopAuthSession(dependencies);
    auth.beginSignIn();
    await atRest(auth);
    expect(auth.snapshot().error).toBe(
      `Couldn't complete sign-in. Try again. The server answered: closed: ${"x".repeat(200)}`,
    );
  });

  test("an attempt that was cancelled or overtaken stores and shows nothing", async () => {
    const opened: string[] = [];
    // Records the address and answers true without approving, which keeps the attempt waiting.
    const openExternal = async (url: string) => opened.push(url) > 0;
    const auth = new DesktopAuthSession({ ...dependencies, openExternal });
    auth.beginSignIn();
    await expect.poll(() => opened.length).toBe(1);
    auth.reopenVerificationPage();
    // The same address proves that reopening does not ask for a new code.
    expect(opened[1]).toBe(opened[0]);
    auth.cancelSignIn();
    // Approved only after the cancellation: a poll that went on regardless would now receive a
    // token and store it.
    gateway.approveSignIn();
    auth.reopenVerificationPage();
    // Real time, long enough for several of the shortened pauses, so a late result would have
    // shown up.
    await wait(50);
    expect(opened).toHaveLength(2);
    expect(auth.snapshot()).toMatchObject({ signingIn: false, error: null, revision: 0 });
    expect(stored().apiKey).toBe("old");
  });

  test("without a browser the code stays, and holds", async () => {
    const auth = new DesktopAuthSession({ ...dependencies, openExternal: async () => false });
    auth.beginSignIn();
    await expect.poll(() => auth.snapshot().error).toBe("Couldn't open the browser.");
    // The error appears while the attempt goes on, so the person can still use the code in another
    // way.
    expect(auth.snapshot()).toMatchObject({ signingIn: true, userCode: expect.stringMatching(/./) });
    gateway.approveSignIn();
    await atRest(auth);
    expect(auth.snapshot()).toMatchObject({ error: null, revision: 1 });
  });

  test("a key saved meanwhile is not overwritten", async () => {
    const openExternal = async () => {
      // Saving at this moment puts the change after the start of the attempt and before its
      // approval, where it competes with the new session.
      saveApiKey("new");
      return gateway.approveSignIn();
    };
    const auth = new DesktopAuthSession({ ...dependencies, openExternal });
    auth.beginSignIn();
    await atRest(auth);
    expect(auth.snapshot().error).toBe("The server issued a session that couldn't be validated.");
    expect(stored().apiKey).toBe("new");
  });
});

describe("the window's session", () => {
  // A 401 and a record without a user end the session. The other answers say nothing about the
  // session itself, so the cookie has to stay.
  test.each([
    ["401", { status: 401 }, "Your session has expired. Sign in again."],
    ["an empty record", { body: {} }, "Your session is no longer active. Sign in again."],
    ["a page of a proxy", { body: "<html>" }, "Couldn't validate the session."],
    ["500", { status: 500 }, "Couldn't validate the session."],
    ["nothing", { cutAfterBytes: 0 }, "Couldn't reach the server."],
  ])("a check that finds %s", async (_, fault, message) => {
    const auth = await signedInDesktop();
    // Played after the sign-in, which would otherwise use up the fault itself.
    gateway.play({ route: "/get-session", ...fault });
    expect(await auth.checkSession()).toEqual({ ok: false, failure: { message } });
    // The expected effect is derived from the text: changing "Sign in again" in a message also
    // changes what the row demands.
    const ends = message.includes("Sign in again");
    expect("sessionCookieHeader" in stored()).toBe(!ends);
    expect(auth.snapshot().errorKind).toBe(ends ? "expired-session" : null);
  });

  test("a check keeps the names that can't be read now, and asks no address that isn't saved", async () => {
    const auth = await signedInDesktop();
    // The organization's name can't be read now, yet the check must still answer the full account
    // with the name known before.
    gateway.play({ route: "/organization/list", status: 500 });
    // A trailing slash does not make it another address than the saved one.
    expect(await auth.checkSession(`${gateway.baseUrl}/`)).toEqual({ ok: true, user: practiceUser });
    // The check found the same account, so the revision does not move.
    expect(auth.snapshot().revision).toBe(1);
    const requests = gateway.requests.length;
    expect(await auth.checkSession("https://other.example")).toMatchObject({
      failure: { message: "Save the Server URL and authenticate again before validating it." },
    });
    expect(gateway.requests).toHaveLength(requests);
  });

  test("a cookie that could not be confirmed is tried again until it is", async () => {
    // Needed only for the session that it leaves in the file; the object under test is the new one
    // below.
    await signedInDesktop();
    const auth = new DesktopAuthSession(dependencies);
    gateway.play({ route: "/get-session", status: 500, times: 2 });
    const before = asked("get-session");
    await auth.refreshPersistedSession();
    expect(auth.validatedSessionUser()).toBeNull();
    // No second refresh is called here. The refresh above used up the first failure, a retry uses
    // up the second, and the third request succeeds, which makes the growth of 3.
    await expect.poll(() => auth.validatedSessionUser(), { interval: 5 }).toEqual(practiceUser);
    expect(asked("get-session")).toBe(before + 3);
  });

  test("whoever asks for a cookie that could not be confirmed has it tried every 30 seconds at most", async () => {
    await signedInDesktop();
    // This pause never ends, so a retry that waits for it cannot run and only the explicit
    // refreshes can cause requests.
    const auth = new DesktopAuthSession({ ...dependencies, sleep: () => new Promise(() => {}) });
    gateway.play({ route: "/get-session", status: 500, times: 2 });
    const before = asked("get-session");
    await auth.refreshPersistedSession();
    // One millisecond short of 30 seconds since the failure, so no request may go out; the one
    // added below reaches the limit exactly.
    clock += 29_999;
    await auth.refreshPersistedSession();
    expect(asked("get-session")).toBe(before + 1);
    clock += 1;
    await auth.refreshPersistedSession();
    expect(asked("get-session")).toBe(before + 2);
  });

  test("only the refusal of the credential in force signs out, and once", async () => {
    // Taken while the API key is still in force, so it no longer fits once the sign-in has
    // replaced the key.
    const before = desktopCredentialExpectation(getDesktopSettings());
    const auth = await signedInDesktop();
    auth.markExpired(before);
    const now = desktopCredentialExpectation(getDesktopSettings());
    expect(auth.validatedSessionUser()).not.toBeNull();
    const errors: unknown[] = [];
    auth.onChange(({ error }) => {
      errors.push(error);
      // Calls back in the middle of the notification. The credential is already gone by then, so
      // this must not cause a second one.
      auth.markExpired(desktopCredentialExpectation(getDesktopSettings()));
    });
    auth.markExpired(now);
    expect(errors).toEqual(["Your session has expired. Sign in again."]);
    expect(stored()).toEqual({ baseUrl: gateway.baseUrl });
  });

  test("signing out tells the server, and ends an attempt also when there was nothing to remove", async () => {
    const auth = await signedInDesktop();
    await auth.signOut();
    expect(asked("sign-out")).toBe(1);
    expect(stored()).toEqual({ baseUrl: gateway.baseUrl });
    auth.beginSignIn();
    // Called without waiting for the attempt, and with no credential left in the file.
    await auth.signOut();
    expect(auth.snapshot().signingIn).toBe(false);
  });

  test("a sign-out that the disk refuses says so", async () => {
    const auth = await signedInDesktop();
    // Set up after the sign-in, so that the one failing write is that of the sign-out.
    vi.mocked(writePrivateFile).mockImplementationOnce(() => {
      throw new Error("ENOSPC");
    });
    await expect(auth.signOut()).rejects.toThrow("Couldn't write");
    // The cookie is still on disk, so the session must not appear signed out.
    expect(auth.validatedSessionUser()).not.toBeNull();
  });

  test("a session of another gateway is removed by a check", async () => {
    const auth = await signedInDesktop();
    // Leaves the cookie in place but ties it to an origin that does not fit the base URL.
    writeFileSync(file, JSON.stringify({ ...stored(), sessionOrigin: "https://other.example" }));
    expect(await auth.checkSession()).toMatchObject({ ok: false });
    expect(stored()).toEqual({ baseUrl: gateway.baseUrl });
    saveDesktopSettings({ apiKey: "k" });
    auth.credentialChanged();
    // Once a new key is saved and announced, no error of the removed session may remain.
    expect(auth.snapshot().error).toBeNull();
  });

  test("a check that a sign-out overtook changes nothing", async () => {
    const auth = await signedInDesktop();
    gateway.play({ route: "/get-session", waitHead: 30 });
    // Not awaited, so the sign-out runs while the check still waits for its answer.
    const check = auth.checkSession();
    await auth.signOut();
    expect(await check).toMatchObject({ ok: false });
    // The late answer must not bring the removed session back.
    expect(stored()).toEqual({ baseUrl: gateway.baseUrl });
  });

  test("an account without a name stays signed in", async () => {
    const auth = await signedInDesktop();
    // A user record with an empty email and no name still counts as an account, unlike the empty
    // record above that ends the session; the absent name becomes "".
    gateway.play({ route: "/get-session", body: { user: { email: "" } } });
    expect(await auth.checkSession()).toEqual({ ok: true, user: { email: "", name: "" } });
    expect(auth.validatedSessionUser()).toEqual({ email: "", name: "" });
  });
});
