import { asString } from "../../../shared/text/json-values.ts";
import type { TimelineTool } from "../../../shared/timeline/timeline-item.ts";
import { cleanText } from "./excerpt-text.ts";
import { isSensitive, redactSecrets } from "./tool-secrets.ts";

/** The arguments that describe what a tool did, in the order in which they are quoted. */
const TOOL_ARGUMENT_KEYS = ["path", "file_path", "filePath", "command", "cmd", "pattern", "query", "url"];
/** Tools whose output contains facts about the project. */
const QUOTED_TOOLS = [
  "read",
  "read_file",
  "write",
  "write_file",
  "edit",
  "apply_patch",
  "bash",
  "shell",
  "exec_command",
  "grep",
  "find",
  "ls",
  "glob",
  "search",
];
const MAX_NAME = 120;
const MAX_ARGUMENT = 1024;
const MAX_SCANNED_ARGUMENT = 16_384;
const MAX_OUTPUT = 4096;
/** So much more text is checked for secrets, since one that is cut off would not be recognised. */
const OVERLAP = 256;

interface Evidence {
  text: string;
  truncated: boolean;
}

/** Describes a tool call without its secrets. */
export function toolEvidence({ name, args, output = "", isError }: TimelineTool): Evidence {
  const shownName = cleanText(name.slice(0, MAX_NAME)).text;
  const title = `Tool: ${shownName}${isError ? " (failed)" : ""}`;
  const given = TOOL_ARGUMENT_KEYS.flatMap((key) => {
    const value = asString(args[key]);
    return value === null ? [] : [{ key, value }];
  });
  const isHidden = given.some(({ value }) => value.length > MAX_SCANNED_ARGUMENT || isSensitive(value));
  if (isHidden || isSensitive(output.slice(0, MAX_OUTPUT + OVERLAP))) {
    return { text: `${title}\nSensitive tool details omitted.`, truncated: true };
  }

  const lines = [title];
  let truncated = name.length > MAX_NAME;
  for (const { key, value } of given) {
    const shown = redactSecrets(value);
    lines.push(`${key}: ${shown.slice(0, MAX_ARGUMENT)}`);
    truncated ||= shown.length > MAX_ARGUMENT;
  }
  if (!isError && output !== "" && QUOTED_TOOLS.includes(shownName.toLowerCase())) {
    lines.push(`Result: ${redactSecrets(output.slice(0, MAX_OUTPUT + OVERLAP)).slice(0, MAX_OUTPUT)}`);
    truncated ||= output.length > MAX_OUTPUT;
  }
  return { text: lines.join("\n"), truncated };
}
