import { isAbsolute, join } from "node:path";
import { canonicalPath, isInsideProject, pathInside } from "../../files/path-containment.ts";
import type { ToolCall } from "../../permissions/command-approval.ts";
import { isApartFromOwnState } from "../../permissions/own-state.ts";
import { readPluginRegistryQuietly } from "../../plugins/registry/registry.ts";
import { attachmentFolders } from "../../sessions/attachments/attachment-owners.ts";
import { globalPlaces, skillEnvironment } from "../../skills/skill-places.ts";
import { storeRoot } from "../../state/state-directory.ts";
import { contextFolder } from "../../workflows/workflow-store.ts";
import type { LiveSession } from "../state/sessions/live-session.ts";

const READING_TOOLS: readonly string[] = ["read", "glob", "grep"];

/**
 * Whether the agent only wants to read what it was given: its folder without the workbench's own files, the
 * conversation's attachments, installed skills and plugins, and the inputs of a workflow's step.
 */
export function readsHandedOver({ id, cwd, subagentChild }: LiveSession, { name, args }: ToolCall): boolean {
  // Without a path these tools search the whole folder.
  const path = args.path ?? args.filePath ?? ".";
  if (!READING_TOOLS.includes(name) || typeof path !== "string") return false;
  const inside = pathInside(path, cwd);
  if (inside !== null && isApartFromOwnState(join(canonicalPath(cwd), inside))) return true;
  const plugins = Object.values(readPluginRegistryQuietly()?.plugins ?? {});
  const { parentSessionId = id, workflowRunId } = subagentChild ?? {};
  const folders = [
    ...attachmentFolders(parentSessionId),
    ...(workflowRunId === undefined ? [] : [join(storeRoot(), contextFolder(workflowRunId))]),
    ...globalPlaces(skillEnvironment()).map(({ root }) => root),
    ...plugins.map(({ installPath }) => installPath),
  ];
  return isAbsolute(path) && folders.some((folder) => isInsideProject(path, folder));
}
