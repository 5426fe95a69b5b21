import { INTERACTION_LIMITS } from "../../../shared/interactions/interaction-requests.ts";
import { asArray, asRecord, asString, type JsonRecord } from "../../../shared/text/json-values.ts";
import { capDetail, truncate } from "../../../shared/text/output-caps.ts";
import { boundedUtf8Size } from "../../../shared/text/utf8-size.ts";
import type { ToolDiffDetail } from "../../../shared/timeline/timeline-item.ts";

const OMP_DIFF_TOOLS = ["edit", "edit_file", "patch", "apply_patch", "ast_edit", "write", "write_file"];
/** For both sides of a diff together. */
const OMP_TOOL_DIFF_DETAIL_BYTES = 524_288;

/** The text that a tool gave back, as long as the page shows it. */
export function toolOutput(result: unknown): string {
  return truncate(partTexts(asRecord(result)?.content));
}

/** The plain text of a message. */
export function contentText(content: unknown): string {
  return asString(content) ?? partTexts(content);
}

function partTexts(content: unknown): string {
  const parts = asArray(content)?.map(asRecord) ?? [];
  return parts.flatMap((part) => (part?.type === "text" ? (asString(part.text) ?? []) : [])).join("\n");
}

/** What an editing tool changed: the first of its files whose texts are known and not too long. */
export function toolDiffDetail(toolName: string, result: unknown): ToolDiffDetail | null {
  const details = asRecord(asRecord(result)?.details);
  if (!details || !OMP_DIFF_TOOLS.includes(toolName.toLowerCase())) return null;
  const path = asString(details.path) ?? asString(details.resolvedPath);
  const files = asArray(details.perFileResults) ?? [];
  for (const snapshot of files.length > 0 ? files : [details]) {
    const detail = snapshotDetail(asRecord(snapshot), path);
    if (detail) return detail;
  }
  return null;
}

function snapshotDetail(snapshot: JsonRecord | null, fallbackPath: string | null): ToolDiffDetail | null {
  if (!snapshot || snapshot.isError === true || snapshot.snapshotsPruned === true) return null;
  const { op, oldText, newText } = snapshot;
  const before = oldText ?? (op === "create" && typeof newText === "string" ? "" : undefined);
  const after = newText ?? (op === "delete" && typeof oldText === "string" ? "" : undefined);
  if (typeof before !== "string" || typeof after !== "string") return null;

  const sides = { before: capDetail(before), after: capDetail(after) };
  const size = boundedUtf8Size(sides.before, OMP_TOOL_DIFF_DETAIL_BYTES);
  if (size === null || boundedUtf8Size(sides.after, OMP_TOOL_DIFF_DETAIL_BYTES - size) === null) return null;
  const path = asString(snapshot.path) ?? fallbackPath;
  const isShown = path !== null && boundedUtf8Size(path, INTERACTION_LIMITS.resourceBytes) !== null;
  return { ...(isShown && { path }), ...sides };
}
