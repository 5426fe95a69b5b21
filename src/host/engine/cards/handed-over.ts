import { isAbsolute } from "node:path";
import type { PermissionRequest } from "../../../shared/interactions/interaction-requests.ts";
import { isInsideProject } from "../../files/path-containment.ts";
import { readPluginRegistryQuietly } from "../../plugins/registry/registry.ts";
import { attachmentFolders } from "../../sessions/attachments/attachment-owners.ts";
import { globalPlaces, skillEnvironment } from "../../skills/skill-places.ts";
import type { LiveSession } from "../state/sessions/live-session.ts";

const READING_TOOLS: readonly string[] = ["read", "glob", "grep"];

/**
 * Whether the agent only wants to read what the person has given it beside the folder: files that are attached to the
 * conversation, and installed skills and plugins.
 */
export function readsHandedOver(
  { id, subagentChild }: LiveSession,
  { tool, description: path }: PermissionRequest,
): boolean {
  if (!READING_TOOLS.includes(tool)) return false;
  const plugins = Object.values(readPluginRegistryQuietly()?.plugins ?? {});
  const folders = [
    ...attachmentFolders(subagentChild?.parentSessionId ?? id),
    ...globalPlaces(skillEnvironment()).map(({ root }) => root),
    ...plugins.map(({ installPath }) => installPath),
  ];
  return isAbsolute(path) && folders.some((folder) => isInsideProject(path, folder));
}
