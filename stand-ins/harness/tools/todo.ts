/*
 * Renders plan items as one line each plus a closing count, or fails as a whole if one item's text
 * is blank.
 */
import { asRecord, type JsonRecord, str } from "../../../src/shared/text/json-values.ts";
import { failedResult, type ToolResult, textResult } from "../conversation/records.ts";

/** Returns the plan as a check list in the form that the workbench reads. */
export function writePlan(args: JsonRecord): ToolResult {
  const items = (args.items as unknown[]).map(asRecord);
  // An empty list passes, and gives just "Overall: 0/0 done".
  if (!items.every((item) => str(item?.text).trim() !== "")) return failedResult("Every item needs a text.");
  const done = items.filter((item) => item?.status === "done").length;
  const lines = items.map((item) => {
    // A line break within a text would split its item over two lines.
    const text = str(item?.text).replace(/\s+/g, " ").trim();
    return `- [${item?.status === "done" ? "x" : " "}] ${text}${item?.status === "active" ? " (in progress)" : ""}`;
  });
  return textResult([...lines, `Overall: ${done}/${items.length} done`].join("\n"));
}
