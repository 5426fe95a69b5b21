import { basename, dirname, extname, relative, resolve, sep } from "node:path";
import { isGitCheckout, type PathsInRepository, repositoryPathProblem } from "../repository-root.ts";
import {
  MAX_PATTERN_CHARS,
  opaquePattern,
  type PatternRejection,
  type PermissionPattern,
  ruleablePattern,
} from "./permission-pattern.ts";

const TOOL_NAME = /^[a-z0-9][a-z0-9._:-]{0,63}$/;
const UNSAFE_RESOURCE = /[|,*?~\u0000-\u001f\u007f]/;
const MAX_RESOURCES = 8;
// A lifecycle hook runs a plugin's own program, so the person is always asked.
const ALWAYS_ASKED = "plugin_hook";

export const isToolName = (name: string) => TOOL_NAME.test(name);

/** The pattern of a tool, with the folders and file extensions that it uses. */
export function normalizeToolPattern(
  name: string,
  resources: readonly string[],
  paths: PathsInRepository,
): PermissionPattern {
  const { repoRoot, cwd } = paths;
  const tool = name.trim().toLowerCase();
  const refuse = (why: PatternRejection) => opaquePattern(tool, [tool, ...resources], why);
  if (!isToolName(tool)) return refuse("invalid-tool");
  if (tool === ALWAYS_ASKED) return refuse("explicit-consent-required");
  if (resources.length === 0) return refuse("no-resources");
  if (!isGitCheckout(repoRoot)) return refuse("no-repository");
  if (resources.length > MAX_RESOURCES) return refuse("too-many-resources");

  const scopes = new Set<string>();
  for (const resource of resources) {
    // Blanks around a path belong to its name.
    if (resource.trim() === "" || UNSAFE_RESOURCE.test(resource)) return refuse("outside-repo");
    const path = relative(repoRoot, resolve(cwd, resource));
    // The check follows links, but the rule contains the path as written.
    const problem = path.startsWith("..") ? "outside-repo" : repositoryPathProblem(resource, paths);
    if (problem) return refuse(problem);
    const extension = extname(basename(path));
    if (extension === "") return refuse("unscoped-resource");
    const folder = dirname(path).split(sep).join("/");
    scopes.add(folder === "." ? `*${extension}` : `${folder}/*${extension}`);
  }
  const pattern = ruleablePattern("tool", tool, [tool, [...scopes].sort().join(",")]);
  return pattern.key.length > MAX_PATTERN_CHARS ? refuse("too-many-resources") : pattern;
}
