import { isMcpToolName, parseMcpToolName } from "../../../src/shared/permissions/mcp-tool-names.ts";
import type { ToolDefinition } from "../conversation/records.ts";
import { offerable } from "../models/tool-schemas.ts";
import type { HostTool, Session } from "../session.ts";
import { NATIVE_TOOLS } from "../tools/native-tools.ts";

/** Servers of two protocols refuse a request with more tools. */
const MAX_TOOLS = 128;

interface OfferedTools {
  tools: ToolDefinition[];
  /** A note for the model about the connectors whose tools are left out. */
  missing: string;
}

/** The tools for a request. There may be too many, and those of connectors are then left out first. */
export function offeredTools({ start, hostTools, model }: Session): OfferedTools {
  const asksOtherwise = hostTools.some(({ name }) => name === "ask_user_question");
  const native = NATIVE_TOOLS.filter(
    ({ name }) =>
      start.tools.includes(name) &&
      !start.config.switchedOff.has(name) &&
      // If the host has its own tool for questions, that one is better.
      !(name === "ask" && asksOtherwise),
  );
  const own = hostTools.filter(({ name }) => !isMcpToolName(name));
  const connected = new Map<string, HostTool[]>();
  for (const tool of hostTools.filter(({ name }) => isMcpToolName(name))) {
    const connector = parseMcpToolName(tool.name)?.server ?? "";
    const others = connected.get(connector);
    if (others) others.push(tool);
    else connected.set(connector, [tool]);
  }
  // A large connector would otherwise leave no room for those after it.
  const smallFirst = [...connected.values()].sort((one, other) => one.length - other.length).flat();
  const max = model.api === "anthropic-messages" ? Number.POSITIVE_INFINITY : MAX_TOOLS;
  const tools: ToolDefinition[] = [];
  const missing = new Set<string>();
  // One character for each token of the context size: the tools then take about a quarter of it.
  let room = model.contextWindow;
  for (const tool of [...native, ...own, ...smallFirst]) {
    const offered = offerable(tool);
    const size = JSON.stringify(offered).length;
    if (tools.length < max && (size <= room || !isMcpToolName(tool.name))) {
      tools.push(offered);
      room -= size;
    } else missing.add(parseMcpToolName(tool.name)?.server ?? tool.name);
  }
  return { tools, missing: missing.size === 0 ? "" : missingNote([...missing]) };
}

const missingNote = (connectors: string[]) =>
  `\n\nThere are more tools than you can be given. Some of these connectors are missing: ${connectors.join(", ")}. If the work needs them, tell the person to switch off connectors that it doesn't need.`;
