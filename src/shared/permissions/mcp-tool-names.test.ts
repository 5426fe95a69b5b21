/*
 * Checks how server and tool names are joined into one flat name, and how that name is split
 * again.
 */
import { expect, test } from "vitest";
import { mcpToolLabel, ompMcpToolName, parseMcpToolName } from "./mcp-tool-names.ts";

// Digits count as separators, so "Git Hub 2" becomes "git_hub". "É" leaves nothing and falls back
// to "server".
test.each([
  ["Git Hub 2", "list", "mcp__git_hub_list"],
  ["github", "github_create_issue", "mcp__github_create_issue"],
  ["", "", "mcp__server_tool"],
  ["É", "x--y", "mcp__server_x_y"],
])("%j and %j", (server, tool, name) => expect(ompMcpToolName(server, tool)).toBe(name));

test("a flat name is split by the longest known server", () => {
  expect(parseMcpToolName("mcp__my_server_run", ["my", "my-server"])).toEqual({
    server: "my-server",
    tool: "run",
  });
  // Without known servers, the first "_" ends the server's name.
  expect(parseMcpToolName("mcp__my_server_run")).toEqual({ server: "my", tool: "server_run" });
  for (const name of ["mcp__x", "mcp__", "mcp__x_", "mcp_x_y", "bash"])
    expect(parseMcpToolName(name)).toBeNull();
  expect(mcpToolLabel("mcp__git_hub_x", ["git-hub"], { "git-hub": "Git Hub" })).toBe("Git Hub · x");
  expect(mcpToolLabel("bash")).toBe("bash");
});
