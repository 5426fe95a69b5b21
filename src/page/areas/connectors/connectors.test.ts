/*
 * Feeds pasted text to the reading functions and compares the drafts that come back. Drafts from
 * readDefinitions are checked directly, or handed on to givenTo and programText to check what a
 * person would be shown before adding them. The last tests take pairsOf and recordOf as a round
 * trip, and readCommand alone. References are written with an escaped dollar sign, so that they
 * stay text and aren't filled in by the template.
 */
import { expect, test } from "vitest";
import { givenTo, programText, readCommand, readDefinitions } from "./definitions.ts";
import { pairsOf, recordOf } from "./value-pairs.ts";

test("a pasted definition is read as documentation writes it, and its secrets go where secrets belong", () => {
  const map = { url: "https://a.example/mcp", headers: { "X-Api-Key": "k", Accept: "x" } };
  // X-Api-Key counts as a secret, so its value k moves to variables and the header keeps a
  // reference, named after connector and header. Accept stays as it is.
  const expected = {
    ...{ name: "map", transport: "http", url: map.url },
    headers: { "X-Api-Key": `\${MAP_X_API_KEY}`, Accept: "x" },
    variables: { MAP_X_API_KEY: "k" },
    ...{ timeout: null, cwd: "" },
  };
  // The third text has no outer braces: its trailing comma is dropped first, then it parses once
  // braces are put around it.
  for (const text of [
    JSON.stringify({ mcpServers: { map } }),
    JSON.stringify({ map }),
    `"map": ${JSON.stringify(map)},`,
  ]) {
    expect(readDefinitions(text)).toEqual([expected]);
  }
  // Numbers in args and env become strings. A timeout of 1500 is at least 1000, so it is taken as
  // milliseconds and kept.
  expect(
    readDefinitions('{"run": {"command": "npx", "args": ["-y", 1], "env": {"A": 1}, "timeout": 1500}}'),
  ).toEqual([
    {
      ...{ name: "run", transport: "stdio", command: "npx", args: ["-y", "1"] },
      ...{ env: { A: "1" }, variables: {}, timeout: 1500, cwd: "" },
    },
  ]);
  // A variable's name can't start with a digit or contain hyphens, so 1-git-token becomes
  // _1_git_token.
  const git = { url: "https://b.example/mcp", headers: { Authorization: `Bearer \${input:1-git-token}` } };
  expect(
    readDefinitions(JSON.stringify({ servers: { git }, inputs: [{ id: "1-git-token" }] })),
  ).toMatchObject([{ name: "git", headers: { Authorization: `Bearer \${_1_git_token}` }, variables: {} }]);
  // Null means that the text wasn't understood: npx with only an option names no package. An empty
  // list means readable JSON without connectors.
  expect(readDefinitions("npx -y")).toBeNull();
  expect(readDefinitions("{}")).toEqual([]);
});

/**
 * Rows are compared with toMatchObject, so each checks only the fields that it lists.
 */
const notes = { name: "notes", transport: "stdio", command: "npx", args: ["-y", "@a/notes-mcp@latest"] };
const map = { name: "map", transport: "http", url: "https://mcp.map.example/mcp" };
const keyed = { headers: { MAP_API_KEY: `\${MAP_MAP_API_KEY}` }, variables: { MAP_MAP_API_KEY: "k" } };
test.each([
  [`{\n // or "mcpServers"\n "servers": {"notes": {"command": "npx -y @a/notes-mcp@latest",},},\n}`, notes],
  [`{"mcp": {"notes": {"type": "local", "command": ["npx", "-y", "@a/notes-mcp@latest"]}}}`, notes],
  [
    `"x.mcpServers": [{"name": "notes", "command": {"path": "npx", "args": ["-y", "@a/notes-mcp@latest"]}}]`,
    notes,
  ],
  [`$ run --add-mcp '{"name":"notes","command":"npx","args":["-y","@a/notes-mcp@latest"]}'`, notes],
  [
    `{"inputs": [{"command": "ask"}], "servers": {"a.example/b/notes": {"command": "npx", "args": ["\${workspaceFolder}/x"]}}}`,
    { ...notes, args: ["./x"] },
  ],
  ["npx -y @a/notes-mcp@latest", { ...notes, name: "a-notes" }],
  [`node /srv/notes.cjs '{"a": 1}'`, { ...notes, command: "node", args: ["/srv/notes.cjs", '{"a": 1}'] }],
  [
    "# One line\nx mcp add -s user notes --env A_KEY=k -- npx -y \\\n  @a/notes-mcp@latest",
    { ...notes, variables: { NOTES_A_KEY: "k" } },
  ],
  [
    `x mcp add --env A_KEY="k 1" -e 'UNIT=south side' notes -- ~/bin/notes --at "$HOME/notes"`,
    {
      ...{ ...notes, command: `\${HOME}/bin/notes`, args: ["--at", `\${HOME}/notes`] },
      ...{ env: { A_KEY: `\${NOTES_A_KEY}`, UNIT: "south side" }, variables: { NOTES_A_KEY: "k 1" } },
    },
  ],
  [
    `{"notes": {"command": "npx", "args": ["-y", "@a/notes-mcp@latest"], "cwd": "~/notes", "timeout": 60}}`,
    { ...notes, cwd: `\${HOME}/notes`, timeout: 60_000 },
  ],
  [
    `{"mcpServers": {"map": {"serverUrl": "${map.url}", "headers": {"MAP_API_KEY": "k"}}}}`,
    { ...map, ...keyed },
  ],
  [`x mcp add --transport http map ${map.url} --header "MAP_API_KEY: k"`, { ...map, ...keyed }],
  [map.url, map],
  [
    `x mcp add-json notes '{"type":"stdio","command":"/opt/notes-cli","args":["--api-key","abc"]}'`,
    { ...notes, command: "/opt/notes-cli", args: ["--api-key", "abc"] },
  ],
  [
    "uvx notes-mcp --repository a/b",
    { ...notes, command: "uvx", args: ["notes-mcp", "--repository", "a/b"] },
  ],
  [
    `{"map": {"url": "http://localhost:3001/sse"}}`,
    { ...map, transport: "sse", url: "http://localhost:3001/sse" },
  ],
])("other programs' documentation is understood: %s", (text, expected) => {
  const found = readDefinitions(text);
  // An exact count also shows that the command under inputs isn't taken for a second connector.
  expect(found).toHaveLength(1);
  expect(found?.[0]).toMatchObject(expected);
});

test("a pasted address shows whose values it would get", () => {
  // The name ends before a colon, so the reference with a default counts as the same variable and
  // is listed once. The key's own variable is left out, because the definition sets it.
  const headers = { Client: `\${DATABASE_PASSWORD}`, "X-Api-Key": "k", Again: `a \${DATABASE_PASSWORD:-b}` };
  const given = readDefinitions(
    JSON.stringify({ map: { url: `https://a.example/\${PLACE}`, headers } }),
  )?.map(givenTo);
  expect(given).toEqual([["PLACE", "DATABASE_PASSWORD"]]);
});

test("a pasted program shows all that decides what it does", () => {
  // The argument ends in an invisible character, which must become visible. API_KEY is left out of
  // the shown text, since its value has become a reference to a variable of the draft.
  const notes = {
    command: "npx",
    args: ["notes\u200b"],
    env: { NODE_OPTIONS: "--require=/tmp/a.js", API_KEY: "k" },
    cwd: "/srv",
  };
  const shown = readDefinitions(JSON.stringify({ notes }))?.map(programText);
  expect(shown).toEqual(["NODE_OPTIONS=--require=/tmp/a.js npx notes‹U+200B› (/srv)"]);
});

test("what is stored and not shown comes back unless another value is written over it", () => {
  const stored = { Authorization: "••••••••", Unit: "south", Place: `\${PLACE}` };
  const pairs = pairsOf("headers", stored);
  // A masked value and a reference both come back empty; only plain text is shown.
  expect(pairs.map(({ value }) => value)).toEqual(["", "south", ""]);
  expect(recordOf("headers", "map", pairs)).toEqual({ record: stored, variables: {} });
  // A reference can follow its pair to a new name, but a masked value can't, and becomes empty.
  const renamed = pairs.map((pair) => ({ ...pair, name: `X-${pair.name}` }));
  expect(recordOf("headers", "map", renamed).record).toEqual({
    ...{ "X-Authorization": "", "X-Unit": "south", "X-Place": `\${PLACE}` },
  });
  const changed = pairs.map((pair) => (pair.name === "Authorization" ? { ...pair, value: "new" } : pair));
  expect(recordOf("headers", "map", changed)).toMatchObject({ variables: { MAP_AUTHORIZATION: "new" } });
});

// A slash in the first word, before any quote, makes the whole line one path, spaces included. A
// quoted path is split off as a word and loses its quotes. Further arguments follow those from the
// line.
test.each([
  ["node /srv/tasks.cjs", [], "node", ["/srv/tasks.cjs"]],
  [`npx -y "@a/b c" --at='x y'`, ["last"], "npx", ["-y", "@a/b c", "--at=x y", "last"]],
  [`"C:\\My Tools\\run.exe" -v`, [], "C:\\My Tools\\run.exe", ["-v"]],
  [" /opt/My Tools/run ", ["-v"], "/opt/My Tools/run", ["-v"]],
  ["", [], "", []],
])("the command line %j is told apart from its arguments", (line, more, command, args) => {
  expect(readCommand(line, more)).toEqual({ command, args });
});
