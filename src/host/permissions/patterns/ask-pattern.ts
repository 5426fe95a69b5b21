import type { PermissionRequest } from "../../../shared/interactions/interaction-requests.ts";
import { isCommandTool, permissionCommand } from "../command-approval.ts";
import { normalizeCommandPattern } from "./command-pattern.ts";
import type { PermissionPattern } from "./permission-pattern.ts";
import { normalizeToolPattern } from "./tool-pattern.ts";

/**
 * The pattern of a request. `command` is its shell command, if the caller knows it; relative paths start at `cwd`.
 */
export function permissionPattern(
  request: PermissionRequest,
  repoRoot: string,
  command = permissionCommand(request),
  cwd = repoRoot,
): PermissionPattern {
  const tool = request.tool.trim().toLowerCase();
  return isCommandTool(tool)
    ? normalizeCommandPattern(tool, command, { repoRoot, cwd })
    : normalizeToolPattern(tool, request.resources, { repoRoot, cwd });
}
