// The harness gives each tool of a connector a single name: "mcp__<server>_<tool>".

const MCP_TOOL_PREFIX = "mcp__";

export function isMcpToolName(name: string): boolean {
  return name.startsWith(MCP_TOOL_PREFIX) && name.length > MCP_TOOL_PREFIX.length;
}

function ompMcpServerName(server: string): string {
  return ompToolNamePart(server, "server");
}

export function ompMcpToolName(server: string, tool: string): string {
  const serverPart = ompMcpServerName(server);
  const toolPart = ompToolNamePart(tool, "tool");
  const repeated = toolPart.startsWith(`${serverPart}_`) ? serverPart.length + 1 : 0;
  return `${MCP_TOOL_PREFIX}${serverPart}_${toolPart.slice(repeated)}`;
}

/** Splits such a name. The known servers are needed, since a server's name may contain "_". */
export function parseMcpToolName(
  name: string,
  knownServers: readonly string[] = [],
): { server: string; tool: string } | null {
  if (!isMcpToolName(name)) return null;
  const rest = name.slice(MCP_TOOL_PREFIX.length);
  let best: { server: string; length: number } | undefined;
  for (const server of knownServers) {
    const start = `${ompMcpServerName(server)}_`;
    const fits = rest.startsWith(start) && rest.length > start.length;
    if (fits && start.length > (best?.length ?? 0)) best = { server, length: start.length };
  }
  if (best) return { server: best.server, tool: rest.slice(best.length) };
  const end = rest.indexOf("_");
  if (end <= 0 || end === rest.length - 1) return null;
  return { server: rest.slice(0, end), tool: rest.slice(end + 1) };
}

/** The connector's name and the tool, for a person; other names stay as they are. */
export function mcpToolLabel(
  name: string,
  knownServers: readonly string[] = [],
  displayNames: Readonly<Record<string, string>> = {},
): string {
  const parsed = parseMcpToolName(name, knownServers);
  if (!parsed) return name;
  const displayName = Object.hasOwn(displayNames, parsed.server) ? displayNames[parsed.server] : undefined;
  return `${displayName ?? parsed.server} · ${parsed.tool}`;
}

function ompToolNamePart(text: string, fallback: string): string {
  const part = text
    .toLowerCase()
    .replace(/[^a-z]+/g, "_")
    .replace(/^_|_$/g, "");
  return part || fallback;
}
