import { BROWSER_SYSTEM_PROMPT } from "../../../src/host/tools/browser.ts";
import { isMcpToolName, parseMcpToolName } from "../../../src/shared/permissions/mcp-tool-names.ts";
import type { ToolDefinition } from "../conversation/records.ts";
import { offerable } from "../models/tool-schemas.ts";
import type { HostTool, Session } from "../session.ts";
import { isNativeTool, NATIVE_TOOLS } from "../tools/native-tools.ts";

/** Servers of two protocols refuse a request with more tools. */
const MAX_TOOLS = 128;

interface OfferedTools {
  tools: ToolDefinition[];
  /** A note for the model about the tools that are left out. */
  missing: string;
}

/** The tools for a request. There may be too many: only the agent's own are always offered. */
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
  // The description of the browser repeats this part of the instructions.
  const told = start.instructions.includes(BROWSER_SYSTEM_PROMPT) ? `${BROWSER_SYSTEM_PROMPT}\n\n` : "";
  for (const tool of [...native, ...own, ...smallFirst]) {
    const offered = offerable({ ...tool, description: tool.description.replace(told, "") });
    const size = JSON.stringify(offered).length;
    // Many of the workbench's need others that come after them.
    const fits = size <= room && (isMcpToolName(tool.name) || missing.size === 0);
    if (tools.length < max && (fits || isNativeTool(tool.name))) {
      tools.push(offered);
      room -= size;
    } else missing.add(parseMcpToolName(tool.name)?.server ?? tool.name);
  }
  return { tools, missing: missing.size === 0 ? "" : missingNote([...missing]) };
}

const missingNote = (names: string[]) =>
  `\n\nThere are more tools than you can be given, also where you are told above to use them. These are missing, or some of these connectors' tools: ${names.join(", ")}. If the work needs them, tell the person that a model with a larger context has room for more, or that they can switch off connectors that it doesn't need.`;
