/*
 * Tests the path of a browser_use call from raw arguments to the result for the agent, and the
 * registration of the tools. The first tables feed parseBrowserAction directly. The middle tests
 * go through context(), which supplies a fake host and a fake authorize that note their calls in a
 * shared `steps` list, so that order and absence of calls can be checked. The last ones call the
 * result, permission, model and registration functions on their own.
 */
import { afterEach, beforeEach, expect, test } from "vitest";
import { setLanguage } from "../../shared/language/ui-language.ts";
import {
  BROWSER_CHILD_HOST_TOOL,
  BROWSER_HOST_TOOL,
  type BrowserObservation,
  type BrowserToolContext,
  browserActionNeedsPermission,
  browserModelSupportsImages,
  browserObservationResult,
  executeBrowserAction,
  registerBrowserHostTools,
} from "./browser.ts";
import { parseBrowserAction } from "./browser-action.ts";

// Some refusals are worded by t() in the current interface language, and the tests match the
// English wording.
beforeEach(() => setLanguage("en"));
afterEach(() => setLanguage("pt-BR"));

const reference = { ref: "e1", revision: 3 };
/**
 * The last column and the first row of a 10 by 10 screenshot, so both edges count as inside. The
 * refused table moves x to 10, one past the end.
 */
const pixel = { x: 9, y: 0, revision: 3, screenshotWidth: 10, screenshotHeight: 10 };
/**
 * Consistent on both axes: 20 / 10 and 10 / 5 each give the scale 2. The broken variants below
 * change one field at a time.
 */
const screenshot = {
  mimeType: "image/png",
  base64: "AAAA",
  width: 20,
  height: 10,
  cssWidth: 10,
  cssHeight: 5,
  scaleX: 2,
  scaleY: 2,
};

// Values at the edge of what is allowed: a missing tab for attach_session, empty text, an empty
// option value, and the smallest width with the greatest height.
test.each([
  { action: "attach_session" },
  { action: "navigate", tabId: "1", url: "http://localhost:3000/a?b" },
  { action: "click", tabId: "1", target: pixel },
  { action: "fill", tabId: "1", target: { ...reference, frameId: "f" }, text: "" },
  { action: "select_option", tabId: "1", target: reference, values: [""] },
  { action: "resize_viewport", tabId: "1", width: 240, height: 1800 },
])("accepted: %j", (call) => {
  expect(parseBrowserAction(call, "s")).toEqual({ ...call, sessionId: "s" });
});

// Each row breaks one rule, among them an inherited name, a missing key, an extra key, a session
// chosen by the agent, a user name in the url, numbers one past the limit, and a pixel target for
// an action other than click.
test.each([
  { action: "toString" },
  { action: "read_page" },
  { action: "list_tabs", tabId: "1" },
  { action: "read_page", tabId: "1", sessionId: "other" },
  { action: "open_tab", url: "ftp://example.test" },
  { action: "open_tab", url: "https://me@example.test" },
  { action: "open_tab", url: "/relative" },
  { action: "scroll", tabId: "1", x: 10_001, y: 0 },
  { action: "resize_viewport", tabId: "1", width: 239, height: 600 },
  { action: "click", tabId: "1", target: { ...pixel, x: 10 } },
  { action: "click", tabId: "1", target: { ...reference, x: 1 } },
  { action: "fill", tabId: "1", target: pixel, text: "x" },
  { action: "select_option", tabId: "1", target: reference, values: [] },
])("refused: %j", (call) => {
  expect(() => parseBrowserAction(call, "s")).toThrow("Invalid browser_use arguments.");
});

test("a refused call is told which arguments its action takes", () => {
  const call = { action: "navigate", tabId: "1", url: "file:///home/ana/page.html" };
  expect(() => parseBrowserAction(call, "s")).toThrow(
    "navigate takes tabId, url. The url begins with http://",
  );
});

/**
 * By default an undelegated agent in build mode, with a model that takes no images. `more`
 * replaces whole members, so a test that passes its own host or authorize loses the notes which
 * that member makes in `steps`.
 */
function context(more: Partial<BrowserToolContext> = {}) {
  const steps: string[] = [];
  const value: BrowserToolContext = {
    sessionId: "s",
    delegated: false,
    mode: "build",
    host: {
      execute: async (sessionId, action) => {
        steps.push(action.action);
        return { sessionId, tabId: "1", text: "page" };
      },
    },
    modelSupportsImages: async () => false,
    authorize: async () => {
      steps.push("authorized");
    },
    ...more,
  };
  return {
    steps,
    // Takes an AbortController as its second argument; without one it uses a fresh controller that
    // nobody aborts.
    run: (args: unknown, { signal } = new AbortController()) => executeBrowserAction(args, value, signal),
  };
}

test("an action is authorized, done and answered as untrusted content", async () => {
  const { steps, run } = context();
  const result = await run({ action: "click", tabId: "1", target: reference });
  expect(steps).toEqual(["authorized", "click"]);
  expect(result.content).toEqual([
    { type: "text", text: '{"untrustedPageContent":true,"sessionId":"s","tabId":"1","text":"page"}' },
  ]);
});

test("what a plan, a delegated agent or a model without images may not do is refused before anybody is asked", async () => {
  const press = { action: "press_key", tabId: "1", key: "Enter" };
  for (const [more, call, message] of [
    [{ mode: "plan" }, press, "Plan mode cannot interact"],
    [{ delegated: true }, { action: "release_session" }, "A delegated agent cannot release"],
    [{}, { action: "screenshot", tabId: "1" }, "does not declare image support"],
    [{}, { action: "click", tabId: "1", target: pixel }, "does not declare image support"],
  ] as const) {
    const { steps, run } = context(more);
    await expect(run(call)).rejects.toThrow(message);
    // An empty list shows that neither authorize nor execute was reached, so the person is not
    // troubled with a request that would fail anyway.
    expect(steps).toEqual([]);
  }
});

test("an action that is cancelled while the person is asked does not run", async () => {
  const controller = new AbortController();
  // This authorize succeeds but aborts meanwhile, so only the check that follows it can stop the
  // action. It records nothing itself; the empty list speaks for execute.
  const { steps, run } = context({ authorize: async () => controller.abort() });
  await expect(run({ action: "list_tabs" }, controller)).rejects.toThrow("Browser action was cancelled.");
  expect(steps).toEqual([]);
});

test("an answer for another tab, or an image that the model cannot take, is refused", async () => {
  const answering = (observation: BrowserObservation) =>
    context({ host: { execute: async () => observation } });
  const read = { action: "read_page", tabId: "2" };
  await expect(answering({ sessionId: "s", tabId: "1" }).run(read)).rejects.toThrow(
    "different session or tab",
  );
  // read_page needs no image support beforehand, so the call gets as far as the host, and the
  // refusal comes from the check on the observation.
  const withImage = { sessionId: "s", tabId: "2", screenshot };
  await expect(answering(withImage).run(read)).rejects.toThrow("cannot receive browser screenshots");
});

test("results keep within what the transport carries", () => {
  const result = browserObservationResult({ sessionId: "s", screenshot });
  // The agent's text part holds the measurements alone; the image data travels once, in the second
  // part.
  const { base64, ...metadata } = screenshot;
  expect(JSON.parse(String(result.content[0]?.text)).screenshot).toEqual(metadata);
  expect(result.content[1]).toEqual({ type: "image", data: base64, mimeType: "image/png" });
  // In turn: a scale that is off by 0.1, a space inside the base64, a type that is not taken, and
  // data one character over the limit.
  for (const broken of [
    { scaleX: 2.1 },
    { base64: "AA AA" },
    { mimeType: "image/gif" },
    { base64: "A".repeat(700_001) },
  ]) {
    expect(() =>
      browserObservationResult({ sessionId: "s", screenshot: { ...screenshot, ...broken } }),
    ).toThrow("Browser screenshot is invalid");
  }
  // The text alone is exactly 128 KiB; the JSON around it pushes the result over the limit.
  expect(() => browserObservationResult({ sessionId: "s", text: "x".repeat(131_072) })).toThrow(
    "Read a smaller page",
  );
});

test("who is asked, and which models take images", () => {
  const navigate = parseBrowserAction({ action: "navigate", tabId: "1", url: "http://a.test" }, "s");
  const click = parseBrowserAction({ action: "click", tabId: "1", target: reference }, "s");
  // Each row pairs navigate, which does not change the page in the sense of changesPage, with
  // click, which does. Only always-ask asks for both and only bypass for neither.
  const asked = (["always-ask", "auto", "accept-files", "bypass"] as const).map((mode) => [
    browserActionNeedsPermission(navigate, mode),
    browserActionNeedsPermission(click, mode),
  ]);
  expect(asked).toEqual([
    [true, true],
    [false, true],
    [false, true],
    [false, false],
  ]);
  expect(browserModelSupportsImages({ model: { input: ["text", "image"], api: "openai-responses" } })).toBe(
    true,
  );
  expect(browserModelSupportsImages({ model: { input: ["image"], api: "other" } })).toBe(false);
  expect(browserModelSupportsImages({})).toBe(false);
});

test("the tools are registered until the child has all of them, three times at most", async () => {
  const sent: string[] = [];
  // Answers each get_state with the next list of tool names, and with no tools once the lists run
  // out.
  const request = (dumps: string[][]) => async (type: string) => {
    sent.push(type);
    return type === "get_state" ? { dumpTools: (dumps.shift() ?? []).map((name) => ({ name })) } : {};
  };
  await registerBrowserHostTools(request([[], ["bash", "browser_use"]]), [BROWSER_HOST_TOOL]);
  // Two attempts of two requests each: the first state has no tools, the second has browser_use.
  expect(sent).toHaveLength(4);
  await expect(registerBrowserHostTools(request([]), [BROWSER_CHILD_HOST_TOOL])).rejects.toThrow(
    "could not activate",
  );
  // Three failed attempts add six requests to the four above.
  expect(sent).toHaveLength(10);
});
