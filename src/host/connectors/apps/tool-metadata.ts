/*
 * Reads what a server says of a tool's interface and settles what the model and apps get of it.
 * mcpToolUiMetadata reduces a tool's metadata to an address and a visibility, and isVisibleTo
 * answers from that. modelMcpToolResult works on results instead, and takes out interface
 * resources and nested metadata before the model gets them.
 */
import type { McpToolUi } from "../../../shared/connectors/connector-records.ts";
import { asArray, asBoolean, asRecord, type JsonRecord } from "../../../shared/text/json-values.ts";
import type { HostToolResult } from "../../tools/host-tool-definition.ts";

export const MCP_APP_MIME_TYPE = "text/html;profile=mcp-app";
const UI_EXTENSION = "io.modelcontextprotocol/ui";
const LEGACY_RESOURCE_KEY = "ui/resourceUri";
const MAX_RESOURCE_URI = 2048;

/** Tells a server that apps can be shown here, so that it offers them. */
export const mcpAppCapabilities = (enabled = false): JsonRecord =>
  enabled ? { extensions: { [UI_EXTENSION]: { mimeTypes: [MCP_APP_MIME_TYPE] } } } : {};

export function isMcpAppResourceUri(value: unknown): value is string {
  if (typeof value !== "string" || value.length > MAX_RESOURCE_URI || !value.startsWith("ui://"))
    return false;
  // The URL parser silently drops tabs and line breaks, so the raw text is tested before it is
  // parsed.
  if (/[\s\u0000-\u001f\u007f]/.test(value) || !URL.canParse(value)) return false;
  const { hostname, username, password } = new URL(value);
  return hostname !== "" && username === "" && password === "" && !value.includes("#");
}

/**
 * What a tool's `_meta` says of its interface. A tool whose `_meta` can't be understood is offered neither to the
 * model nor to apps.
 */
export function mcpToolUiMetadata(meta: unknown): McpToolUi | undefined {
  const record = asRecord(meta);
  if (!record || (record.ui === undefined && record[LEGACY_RESOURCE_KEY] === undefined)) return undefined;
  const ui = record.ui === undefined ? {} : asRecord(record.ui);
  // An empty list hides the tool from both audiences, whereas a missing one shows it to both.
  if (!ui) return { visibility: [] };
  // The legacy key counts only when ui.resourceUri is null or absent. An invalid address is left
  // out, and the visibility still holds.
  const resourceUri = ui.resourceUri ?? record[LEGACY_RESOURCE_KEY];
  return {
    ...(isMcpAppResourceUri(resourceUri) && { resourceUri }),
    ...(ui.visibility !== undefined && { visibility: visibilityOf(ui.visibility) }),
  };
}

/**
 * One unknown audience, more than two entries or a value that is no list gives an empty list,
 * which hides the tool. ["app", "app"] becomes ["app"], but ["model", "other"] becomes [].
 */
function visibilityOf(value: unknown): ("model" | "app")[] {
  const audiences = asArray(value) ?? [];
  const known = audiences.filter((audience) => audience === "model" || audience === "app");
  return known.length === audiences.length && known.length <= 2 ? [...new Set(known)] : [];
}

export const isVisibleTo = (ui: McpToolUi | undefined, audience: "model" | "app") =>
  ui?.visibility?.includes(audience) ?? true;

/** A tool's result without the parts that are meant for an app alone. */
export function modelMcpToolResult(result: JsonRecord): HostToolResult {
  const content = (asArray(result.content) ?? []).filter((item) => !isUiItem(item));
  const structuredContent = asRecord(result.structuredContent);
  const isError = asBoolean(result.isError);
  return {
    content: content.map(withoutMeta) as JsonRecord[],
    ...(structuredContent && { structuredContent: withoutMeta(structuredContent) }),
    ...(isError !== null && { isError }),
  };
}

function isUiItem(value: unknown): boolean {
  const item = asRecord(value);
  // An embedded resource keeps its address one level down, while a link carries it itself.
  const resource =
    item?.type === "resource" ? asRecord(item.resource) : item?.type === "resource_link" ? item : null;
  if (!resource) return false;
  const { uri, mimeType } = resource;
  return (typeof uri === "string" && uri.startsWith("ui://")) || mimeType === MCP_APP_MIME_TYPE;
}

/**
 * Copies the value without _meta at each depth, also inside arrays: {a: {_meta: 1, b: 2}} becomes
 * {a: {b: 2}}.
 */
function withoutMeta(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(withoutMeta);
  const record = asRecord(value);
  if (!record) return value;
  return Object.fromEntries(
    Object.entries(record).flatMap(([name, member]) =>
      name === "_meta" ? [] : [[name, withoutMeta(member)] as const],
    ),
  );
}
