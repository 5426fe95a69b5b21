/*
 * Tests the registry together with a real sandbox, whose pages are fetched over HTTP; only the
 * requests to the connected server are mocked. Each test starts with one server that has three
 * tools: one opens an app, one is for apps only and one for the model only. The tests follow an
 * app from the call that opens it through its views and their tool calls to its removal, by
 * closing, refusal or eviction. The last ones check the helpers for domains and tool metadata
 * directly.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { type McpAppRoute, McpApps } from "./app-registry.ts";
import { AppSandbox } from "./app-sandbox.ts";
import { normalizeMcpAppCsp } from "./sandbox-policy.ts";
import { mcpToolUiMetadata, modelMcpToolResult } from "./tool-metadata.ts";

const URI = "ui://maps/view";
const result = { content: [{ type: "text", text: "here" }] };
const resource = { uri: URI, mimeType: "text/html;profile=mcp-app", text: "<p>map</p>" };

let sandbox: AppSandbox;
let apps: McpApps;
const request = vi.fn<McpAppRoute["request"]>();
beforeEach(() => {
  sandbox = new AppSandbox();
  apps = new McpApps(sandbox);
  // Also drops answers queued with `mockResolvedValueOnce` that a test didn't use up.
  request.mockReset();
  request.mockImplementation(async (method) => (method === "tools/call" ? result : { contents: [resource] }));
  const route = { serverId: "maps", request };
  apps.addServer("maps", [
    { ...route, toolName: "show", modelToolName: "mcp__maps_show", ui: { resourceUri: URI } },
    { ...route, toolName: "zoom", modelToolName: "mcp__maps_zoom", ui: { visibility: ["app"] } },
    { ...route, toolName: "wipe", modelToolName: "mcp__maps_wipe", ui: { visibility: ["model"] } },
  ]);
});
afterEach(() => {
  apps.dispose();
  sandbox.dispose();
});

/**
 * Does what a finished model call of `show` does, in session "s".
 */
function open(input: object = {}): string {
  const app = apps.createAppInstance("s", "mcp__maps_show", input, result);
  if (!app) throw new Error("The call opened no app.");
  return app.instanceId;
}

test("views of an app share one read, and end with their app", async () => {
  const id = open({ place: "home" });
  // The second read starts before the first has its answer, so this covers sharing a read in
  // progress.
  const [one, two] = await Promise.all([apps.readAppResource("s", id), apps.readAppResource("s", id)]);
  expect(request).toHaveBeenCalledTimes(1);
  expect(one).toMatchObject({ html: "<p>map</p>", input: { place: "home" }, result });
  // Both pages of a view share one token and differ only in the last part of the path.
  const view = one.sandboxUrl.replace("/proxy", "/view");
  expect(await (await fetch(view)).text()).toBe("<p>map</p>");
  expect(sandbox.serves(view)).toBe(true);
  expect((await fetch(`${view}?x`)).status).toBe(404);

  apps.disposeAppInstance("s", id, one.viewId);
  // Closing one view leaves the other reachable; ending the session then takes the app and that
  // view with it.
  expect([sandbox.serves(view), sandbox.serves(two.sandboxUrl)]).toEqual([false, true]);
  apps.disposeSession("s");
  expect((await fetch(two.sandboxUrl)).status).toBe(404);
  await expect(apps.readAppResource("s", id)).rejects.toThrow("unavailable in this session");
});

test("a view calls its own server's tools, each with consent, and nothing once it is closed", async () => {
  const id = open();
  const { viewId } = await apps.readAppResource("s", id);
  const call = (name: string, authorize = async () => true) =>
    apps.callAppTool("s", id, name, { level: 3 }, authorize, viewId);
  expect(await call("zoom")).toEqual(result);
  await expect(call("zoom", async () => false)).rejects.toThrow("permission was denied");
  // `wipe` is visible to the model only, so it fails before consent is asked.
  await expect(call("wipe")).rejects.toThrow("unavailable to this MCP app");
  // Clears the recorded calls but keeps the implementation, so that the check below sees only what
  // follows.
  request.mockClear();
  // The view closes while the person is deciding, and the consent given afterwards must not send
  // anything.
  const closing = call("zoom", async () => {
    apps.disposeAppInstance("s", id, viewId);
    return true;
  });
  await expect(closing).rejects.toThrow("aborted");
  expect(request).not.toHaveBeenCalled();
});

test("a view that asks again and again for what the person refuses is closed", async () => {
  const id = open();
  const { viewId } = await apps.readAppResource("s", id);
  const ask = (answer: boolean) =>
    apps.callAppTool("s", id, "zoom", {}, async () => answer, viewId).catch((error) => error.message);
  // The count goes 1, 2, 0, 1, 2: the consent in the middle resets it, so the view is still open
  // with one refusal left.
  for (const answer of [false, false, true, false, false]) await ask(answer);
  // A card that is still open is withdrawn.
  let withdrawn: unknown;
  // Answers only when its signal aborts, like a question that nobody decides.
  const wait = ({ signal }: { signal: AbortSignal }) =>
    new Promise<boolean>((answer) => {
      signal.addEventListener("abort", ({ type }) => {
        withdrawn = type;
        answer(false);
      });
    });
  const waiting = apps.callAppTool("s", id, "zoom", {}, wait, viewId);
  // This refusal is the third in a row and closes the view, which aborts the waiting request. The
  // expectation is attached in the same step, so the rejection is handled when it comes.
  await Promise.all([ask(false), expect(waiting).rejects.toThrow()]);
  expect(withdrawn).toBe("abort");
  expect(await ask(true)).toMatch("unavailable");
});

test("the oldest apps give way, and results that are too large open none", async () => {
  const first = open();
  // With the first that makes 129 apps, one more than the limit, so exactly the first is evicted.
  for (let count = 0; count < 128; count++) open();
  await expect(apps.readAppResource("s", first)).rejects.toThrow("unavailable in this session");
  // The text alone has as many bytes as a result may take, and the JSON around it goes beyond.
  const large = { content: [{ type: "text", text: "x".repeat(4_194_304) }] };
  expect(apps.createAppInstance("s", "mcp__maps_show", {}, large)).toBeUndefined();
  // `zoom` is for apps only and so never becomes a route of the model.
  expect(apps.createAppInstance("s", "mcp__maps_zoom", {}, result)).toBeUndefined();
});

test.each([
  [{ ...resource, uri: `${URI}/` }, "Invalid MCP app resource URI or MIME type"],
  [{ ...resource, text: " " }, "exceeds the size limit"],
  [{ ...resource, blob: "PHA+" }, "needs HTML content"],
  [{ ...resource, _meta: { ui: { csp: { frameDomains: ["https://a.example"] } } } }, "remote frames"],
])("a document that is no app: %j", async (content, message) => {
  // Only the first read gets the bad document; a second one gets the good one again.
  request.mockResolvedValueOnce({ contents: [content] });
  const id = open();
  await expect(apps.readAppResource("s", id)).rejects.toThrow(message);
  // The next view tries again.
  if (!message.includes("frames")) expect((await apps.readAppResource("s", id)).html).toBe("<p>map</p>");
});

test("domains are taken as origins or not at all", () => {
  // The trailing slash is dropped and the unknown key `other` left out.
  const csp = { connectDomains: ["https://*.a.example/", "wss://b.example"], other: 1 };
  expect(normalizeMcpAppCsp(csp)).toEqual({ connectDomains: ["https://*.a.example", "wss://b.example"] });
  // Each differs from an accepted origin in one way, such as case, an explicit port, a path or a
  // user name. `wss` passes for connections above but not for resources.
  for (const domain of [
    ...["http://a.example", "https://A.example", "https://a.example:443", "https://a.example/x"],
    ...["https://u@a.example", "wss://a.example", "https://a.example;script-src", "https://*"],
  ]) {
    expect(() => normalizeMcpAppCsp({ resourceDomains: [domain] })).toThrow("Invalid MCP App CSP domain");
  }
});

test("what only an app may see does not reach the model", () => {
  const link = { type: "resource_link", uri: URI };
  // Covers `_meta` on an item and nested deeper, a link and an embedded resource, and an unknown
  // key at the top.
  const content = [{ type: "text", text: "here", _meta: 1 }, link, { type: "resource", resource }];
  expect(modelMcpToolResult({ content, structuredContent: { a: { _meta: 1 } }, secret: 1 })).toEqual({
    content: [{ type: "text", text: "here" }],
    structuredContent: { a: {} },
  });
  expect(mcpToolUiMetadata({ ui: "x" })).toEqual({ visibility: [] });
  expect(mcpToolUiMetadata({ "ui/resourceUri": URI })).toEqual({ resourceUri: URI });
  // One unknown audience empties the whole list, so the tool isn't left visible to the model
  // either.
  expect(mcpToolUiMetadata({ ui: { visibility: ["model", "user"] } })).toEqual({ visibility: [] });
});
