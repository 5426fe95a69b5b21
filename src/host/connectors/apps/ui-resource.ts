/*
 * Checks a server's answer to a request for an app's document and reduces it to the HTML, the
 * normalized domains and a border preference. The answer must hold exactly one item, under the
 * address that was asked for. Any failure throws, so a caller never gets a partly checked
 * resource.
 */
import type { McpAppCsp } from "../../../shared/connectors/connector-records.ts";
import { asArray, asRecord } from "../../../shared/text/json-values.ts";
import { normalizeMcpAppCsp } from "./sandbox-policy.ts";
import { isMcpAppResourceUri, MCP_APP_MIME_TYPE } from "./tool-metadata.ts";

const MCP_APP_MAX_RESOURCE_BYTES = 2_097_152;
/**
 * Base64 writes 3 bytes as 4 characters, which gives 699,051 groups or 2,796,204 characters.
 * Without padding these hold 2,097,153 bytes, one over the limit, so the decoded text is measured
 * again.
 */
const MAX_BLOB_LENGTH = 4 * Math.ceil(MCP_APP_MAX_RESOURCE_BYTES / 3);
const BASE64 = /^(?:[A-Za-z0-9+/]{4})*(?:[A-Za-z0-9+/]{2}==|[A-Za-z0-9+/]{3}=)?$/;

/** An app's document as its server gives it. */
export interface McpAppResource {
  html: string;
  csp: McpAppCsp;
  prefersBorder?: boolean;
}

export function validateMcpAppResource(response: unknown, resourceUri: string): McpAppResource {
  const contents = asArray(asRecord(response)?.contents);
  if (contents?.length !== 1) throw new Error("Invalid MCP app resource response");
  const content = asRecord(contents[0]);
  const isNamed = content?.uri === resourceUri && isMcpAppResourceUri(content.uri);
  if (!isNamed || content.mimeType !== MCP_APP_MIME_TYPE) {
    throw new Error("Invalid MCP app resource URI or MIME type");
  }
  const html = htmlOf(content);
  if (html.trim() === "" || Buffer.byteLength(html) > MCP_APP_MAX_RESOURCE_BYTES) {
    throw new Error("MCP app resource exceeds the size limit");
  }
  const declared = asRecord(content._meta)?.ui;
  const ui = declared === undefined ? {} : asRecord(declared);
  if (!ui) throw new Error("Invalid MCP app resource metadata");
  const { csp, prefersBorder } = ui;
  return {
    html,
    csp: normalizeMcpAppCsp(csp),
    ...(typeof prefersBorder === "boolean" && { prefersBorder }),
  };
}

function htmlOf({ text, blob }: Record<string, unknown>): string {
  if (typeof text === "string" && blob === undefined) return text;
  if (typeof blob !== "string" || text !== undefined) throw new Error("MCP app resource needs HTML content");
  // Buffer.from skips characters outside the alphabet instead of failing, so the form is tested
  // first.
  if (blob.length > MAX_BLOB_LENGTH || !BASE64.test(blob)) {
    throw new Error("Invalid MCP app resource encoding");
  }
  // With fatal set, bytes that aren't UTF-8 throw instead of turning into replacement characters.
  return new TextDecoder("utf-8", { fatal: true }).decode(Buffer.from(blob, "base64"));
}
