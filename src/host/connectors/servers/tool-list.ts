/*
 * Reduces a server's untyped tool list to a bounded one in the same order, keeping the name, the
 * description and the metadata for the tool's interface.
 */
import type { McpToolInfo } from "../../../shared/connectors/connector-records.ts";
import { cutText } from "../../../shared/text/cut-text.ts";
import { asArray, asRecord, str } from "../../../shared/text/json-values.ts";
import { mcpToolUiMetadata } from "../apps/tool-metadata.ts";

const MAX_MCP_TOOLS = 256;
const MAX_MCP_TOOL_DESCRIPTION = 1024;
const TOOL_NAME = /^[A-Za-z0-9_.-]{1,256}$/;

/** The tools that a server lists, limited in number and length. */
export function boundedTools(value: unknown): McpToolInfo[] {
  const tools: McpToolInfo[] = [];
  for (const item of asArray(value) ?? []) {
    // Counts accepted tools, so skipped items don't use up the limit.
    if (tools.length === MAX_MCP_TOOLS) break;
    const tool = asRecord(item);
    const name = str(tool?.name);
    if (!TOOL_NAME.test(name)) continue;
    const ui = mcpToolUiMetadata(tool?._meta);
    tools.push({ name, description: shortened(str(tool?.description)), ...(ui && { _meta: { ui } }) });
  }
  return tools;
}

function shortened(description: string): string {
  const text = description.replace(/\s+/g, " ").trim();
  // The ellipsis takes one place: a text of 1025 characters is cut at 1023, so the result stays
  // within 1024.
  return text.length > MAX_MCP_TOOL_DESCRIPTION ? `${cutText(text, MAX_MCP_TOOL_DESCRIPTION - 1)}…` : text;
}
