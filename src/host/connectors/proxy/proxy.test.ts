/*
 * Tests the route table and the rewriter of event streams without a server. The table is filled to
 * its limits to see which routes survive, and streams are fed to the rewriter in pieces of several
 * sizes to see which addresses come out.
 */
import { expect, test } from "vitest";
import { EndpointRewriter } from "./endpoint-rewriter.ts";
import { type McpProxyRoute, RouteTable } from "./route-table.ts";

const route = (name: string): McpProxyRoute => ({
  ...{ name, transport: "sse", upstreamUrl: "https://a.example/sse", headers: {}, oauth: false },
});

test("a full table forgets what was used least, so that every new agent reaches its servers", () => {
  const table = new RouteTable();
  const first = table.register(route("a"));
  const second = table.register(route("a"));
  const child = table.registerChild(first, route("a")) ?? "";
  // With the three above this makes 512 routes, a full table. Using `child` moves its parent
  // `first` to the end too, which leaves `second` as the oldest, so the next `register` drops it.
  for (let count = 0; count < 509; count++) table.register(route("b"));
  // A session that is open all day still uses its first route.
  table.use(child);
  table.register(route("a"));
  expect([first, second, child].map((token) => table.use(token) !== undefined)).toEqual([true, false, true]);
  const late = [table.register(route("c")), table.register(route("d"))];
  for (const token of late) expect(table.use(table.registerChild(token, route("c")) ?? "")).toBeDefined();
  // Together with `child`, the first 15 reach the limit of 16. The last two each push out the
  // oldest sibling, so 16 remain.
  const siblings = Array.from({ length: 17 }, () => table.registerChild(first, route("a")));
  expect(siblings.filter((token) => token && table.use(token)).length).toBeLessThanOrEqual(16);
  expect(table.registerChild("gone", route("a"))).toBeUndefined();
});

test("agents that start later share a server's route, so a new server always finds room", () => {
  const table = new RouteTable();
  const http = { ...route("a"), transport: "http" } as const;
  const first = table.register(http);
  // A new but equal `headers` object still finds the known route. If each call added one, 600
  // would overflow the table and drop `first`.
  for (let count = 0; count < 600; count++) table.register({ ...http, headers: {} });
  const changed = table.register({ ...http, headers: { "x-api-key": "new" } });
  table.register(route("b"));
  expect([table.use(first), table.use(changed)?.headers]).toEqual([http, { "x-api-key": "new" }]);
});

test("the address in a stream becomes ours, however the stream is cut; one elsewhere leads nowhere", () => {
  const rewritten = (stream: string, size: number) => {
    const seen: string[] = [];
    const rewriter = new EndpointRewriter("a", "https://a.example/sse", (endpoint) => {
      seen.push(endpoint);
      return "/ours";
    });
    const bytes = Buffer.from(stream);
    let out = "";
    for (let at = 0; at < bytes.length; at += size) out += rewriter.push(bytes.subarray(at, at + size));
    return { out: out + rewriter.end(), seen };
  };
  const stream = (address: string) =>
    `event: endpoint\r\ndata: ${address}\r\n\r\nevent: message\ndata: {"é": "event: endpoint"}\n\n`;
  // Size 1 cuts between "\r" and "\n" and within the two bytes of "é"; size 1000 brings both
  // events at once.
  for (const size of [1, 7, 1000]) {
    expect(rewritten(stream("/messages?session=1"), size)).toEqual({
      out: stream("/ours"),
      seen: ["https://a.example/messages?session=1"],
    });
    // An address of another origin is replaced without asking for a path, so `seen` stays empty.
    expect(rewritten(stream("https://b.example/m"), size)).toEqual({ out: stream("/invalid"), seen: [] });
  }
});

test("a server that names addresses without end, or lines that end no event, holds up nobody", () => {
  let named = 0;
  const rewriter = new EndpointRewriter("a", "https://a.example/sse", () => `/${++named}`);
  const started = performance.now();
  // Joining and searching all that waits at each line would take minutes.
  for (let count = 0; count < 100_000; count++) rewriter.push(Buffer.from("a\n"));
  expect(performance.now() - started).toBeLessThan(10_000);
  // The leading "\n" below ends the event that the loop left open; its 200,000 characters are
  // under the rewriter's limit, so it still looks for an address. Of the three data lines only the
  // first is replaced, and the second event passes unchanged, so one address is named.
  const event = `event: endpoint\n${"data: /m\n".repeat(3)}\n`;
  expect(rewriter.push(Buffer.from(`\n${event}${event}`))).toContain("data: /1\n");
  expect(named).toBe(1);
});
