import { asArray, asRecord, parseJson } from "../../../shared/text/json-values.ts";

/**
 * Changes a model request into a form that the gateway accepts: without earlier reasoning and `include`, with tool
 * outputs as texts, and with `strict` on every function. Answers the same bytes when nothing needs a change.
 */
export function rewriteBody(raw: Buffer): Buffer {
  const body = asRecord(parseJson(raw.toString("utf8")));
  if (!body) return raw;
  let changed = false;

  const input = asArray(body.input);
  if (input) {
    const kept = input.filter((item) => asRecord(item)?.type !== "reasoning");
    changed ||= kept.length < input.length;
    for (const item of kept.map(asRecord)) {
      const parts = item?.type === "function_call_output" ? asArray(item.output) : null;
      const text = parts && flattenToolOutput(parts);
      if (!item || text === null) continue;
      item.output = text;
      changed = true;
    }
    body.input = kept;
  }
  if ("include" in body) {
    delete body.include;
    changed = true;
  }
  for (const tool of asArray(body.tools)?.map(asRecord) ?? []) {
    if (tool?.type !== "function" || "strict" in tool) continue;
    tool.strict = false;
    changed = true;
  }
  return changed ? Buffer.from(JSON.stringify(body)) : raw;
}

/** The texts of a tool's output, or null when it has other parts. */
function flattenToolOutput(parts: unknown[]): string | null {
  const texts = parts.map((part) => (typeof part === "string" ? part : asRecord(part)?.text));
  return texts.every((text) => typeof text === "string") ? texts.join("\n") : null;
}
