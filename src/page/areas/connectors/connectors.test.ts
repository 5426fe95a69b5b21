import { expect, test } from "vitest";
import { readDefinitions } from "./definitions.ts";
import { pairsOf, recordOf } from "./value-pairs.ts";

test("a pasted definition is read as documentation writes it, and its secrets go where secrets belong", () => {
  const map = { url: "https://a.example/mcp", headers: { "X-Api-Key": "k", Accept: "x" } };
  const expected = {
    ...{ name: "map", transport: "http", url: map.url },
    headers: { "X-Api-Key": `\${MAP_X_API_KEY}`, Accept: "x" },
    variables: { MAP_X_API_KEY: "k" },
    ...{ timeout: null, cwd: "" },
  };
  for (const text of [
    JSON.stringify({ mcpServers: { map } }),
    JSON.stringify({ map }),
    `"map": ${JSON.stringify(map)},`,
  ]) {
    expect(readDefinitions(text)).toEqual([expected]);
  }
  expect(
    readDefinitions('{"run": {"command": "npx", "args": ["-y", 1], "env": {"A": 1}, "timeout": 500}}'),
  ).toEqual([
    {
      ...{ name: "run", transport: "stdio", command: "npx", args: ["-y", "1"] },
      ...{ env: { A: "1" }, variables: {}, timeout: 500, cwd: "" },
    },
  ]);
  expect(readDefinitions("npx -y")).toBeNull();
  expect(readDefinitions("{}")).toEqual([]);
});

test("what is stored and not shown comes back unless another value is written over it", () => {
  const stored = { Authorization: "••••••••", Unit: "south", Place: `\${PLACE}` };
  const pairs = pairsOf("headers", stored);
  expect(pairs.map(({ value }) => value)).toEqual(["", "south", ""]);
  expect(recordOf("headers", "map", pairs)).toEqual({ record: stored, variables: {} });
  const changed = pairs.map((pair) => (pair.name === "Authorization" ? { ...pair, value: "new" } : pair));
  expect(recordOf("headers", "map", changed)).toMatchObject({ variables: { MAP_AUTHORIZATION: "new" } });
});
