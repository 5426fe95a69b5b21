// A connector with one tool, which returns the version after a given one. Messages are lines of JSON.
import { createInterface } from "node:readline";

const tool = {
  name: "next_version",
  description: "Answers the version number that follows a release with changes of this kind.",
  inputSchema: {
    type: "object",
    properties: {
      version: { type: "string", description: "The version in use, such as 1.4.2" },
      change: { type: "string", enum: ["breaking", "feature", "fix"] },
    },
    required: ["version", "change"],
  },
};

/**
 * Reads the three leading numbers, after an optional "v", and ignores what follows them:
 * "v1.4.2-rc.1" with "feature" gives 1.5.0. The lower numbers restart at 0, and the result has no
 * "v".
 */
function nextVersion({ version = "", change }) {
  const numbers = /^v?(\d+)\.(\d+)\.(\d+)/.exec(version)?.slice(1).map(Number);
  if (!numbers) throw new Error(`"${version}" is no version such as 1.4.2.`);
  const [major, minor, patch] = numbers;
  if (change === "breaking") return `${major + 1}.0.0`;
  // Whatever is neither "breaking" nor "feature" counts as a fix, even a missing change.
  return change === "feature" ? `${major}.${minor + 1}.0` : `${major}.${minor}.${patch + 1}`;
}

/**
 * Returns the result for a request, or undefined for an unknown method, which the loop below turns
 * into an error reply.
 */
function answer(method, params) {
  switch (method) {
    case "initialize":
      return {
        protocolVersion: params.protocolVersion,
        capabilities: { tools: {} },
        serverInfo: { name: "versions", version: "1.0.0" },
      };
    case "ping":
      // An empty object is still truthy, so the loop sends it as a result.
      return {};
    case "tools/list":
      return { tools: [tool] };
    case "tools/call":
      try {
        return { content: [{ type: "text", text: nextVersion(params.arguments ?? {}) }] };
      } catch (error) {
        // A bad version becomes a tool result with its message, so the throw doesn't end the loop.
        return { content: [{ type: "text", text: error.message }], isError: true };
      }
    default:
      return undefined;
  }
}

for await (const line of createInterface({ input: process.stdin })) {
  if (line.trim() === "") continue;
  const { id, method, params = {} } = JSON.parse(line);
  // Notifications get no answer.
  if (id === undefined) continue;
  const result = answer(method, params);
  const reply = result ? { result } : { error: { code: -32601, message: `Unknown method: ${method}` } };
  // JSON.stringify escapes line breaks inside texts, so each reply stays on one line.
  process.stdout.write(`${JSON.stringify({ jsonrpc: "2.0", id, ...reply })}\n`);
}
