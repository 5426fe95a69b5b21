/*
 * Rewrites each content item of a tool result as either a plain text or a supported image.
 * `agentItem` picks the form by the item's type, `imageItem` decides whether data can pass as a
 * picture, and `missing` supplies the replacement text. Items are rebuilt from scratch, so their
 * extra fields don't get through.
 */
import { isImageMime } from "../../../shared/prompts/media-types.ts";
import { asRecord, type JsonRecord, str } from "../../../shared/text/json-values.ts";
import type { HostToolResult } from "../../tools/host-tool-definition.ts";
import { modelMcpToolResult } from "../apps/tool-metadata.ts";

/**
 * A connector's result in a form that the agent can pass on. Models take texts that are not empty and some kinds of
 * pictures. Anything else would make them refuse the whole conversation, so a text describes it instead.
 */
export function agentMcpToolResult(result: JsonRecord): HostToolResult {
  const { content, ...further } = modelMcpToolResult(result);
  const { structuredContent } = further;
  const isOnlyStructured = content.length === 0 && structuredContent !== undefined;
  // Only empty texts are filtered out: an image has no `text`, and undefined differs from "".
  return {
    ...further,
    content: isOnlyStructured
      ? [textItem(JSON.stringify(structuredContent))]
      : content.map(agentItem).filter(({ text }) => text !== ""),
  };
}

function agentItem(item: unknown): JsonRecord {
  const { type, text, data, mimeType, resource, uri, name, description } = asRecord(item) ?? {};
  switch (type) {
    case "text":
      return textItem(str(text));
    case "image":
      return imageItem(data, mimeType) ?? missing(mimeType);
    case "resource": {
      const held = asRecord(resource) ?? {};
      // A picture in the blob takes precedence over text. A resource with neither is described by
      // its address and type.
      const image = imageItem(held.blob, held.mimeType);
      if (image) return image;
      if (typeof held.text === "string") return textItem(`${str(held.uri)}\n${held.text}`);
      return missing(`${str(held.uri)} ${str(held.mimeType)}`);
    }
    case "resource_link":
      // Empty parts are dropped before joining, so a link without a description leaves no blank
      // line.
      return textItem([name, uri, description].map(str).filter(Boolean).join("\n"));
    default:
      return missing(mimeType ?? type);
  }
}

function imageItem(data: unknown, mimeType: unknown): JsonRecord | undefined {
  // Lower-cased first, so "IMAGE/JPG" also ends up as "image/jpeg" before the check.
  const known = str(mimeType).toLowerCase().replace("image/jpg", "image/jpeg");
  return typeof data === "string" && data !== "" && isImageMime(known)
    ? { type: "image", data, mimeType: known }
    : undefined;
}

const textItem = (text: string) => ({ type: "text", text });
const missing = (what: unknown) => textItem(`[Content that can't be shown here: ${str(what).trim()}]`);
