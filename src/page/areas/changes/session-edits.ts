import type { CommitScope } from "../../../shared/git/commit-selection.ts";
import { isElsewhere } from "../../../shared/places/place.ts";
import type { ReviewStep } from "../../../shared/review/review-step.ts";
import type { Host } from "../../host/bridge.ts";
import type { Session } from "../../store/session/session.ts";

export type Place = Pick<CommitScope, "repoRoot" | "folder">;

/** The edits that the agent's tools made to each file of the repository in this conversation, the oldest first. */
export function editedFiles(
  session: Session,
  place: Place | null,
): ReadonlyMap<string, readonly ReviewStep[]> {
  const files = new Map<string, ReviewStep[]>();
  if (!place) return files;
  for (const turn of session.turns.value) {
    if (turn.isUndone.value) continue;
    for (const item of turn.items.value) {
      const detail = item.kind === "tool" ? item.result.value?.detail : undefined;
      const path = detail?.path && repositoryPath(detail.path, session.folder.value, place);
      if (!detail || !path) continue;
      const { before, after } = detail;
      const steps = files.get(path) ?? [];
      steps.push({ kind: "fragment", before, after });
      files.set(path, steps);
    }
  }
  return files;
}

/**
 * Identifies a file for a comparison. For a folder on another machine `cwd` is its local name, since this machine may
 * have a file with the same path.
 */
export const comparedFile = (sessionFolder: string, root: string, file: string) => ({
  cwd: isElsewhere(sessionFolder) ? sessionFolder : root,
  path: `${root}/${file}`,
});

/** The file's present text; undefined when it isn't text. */
export async function textNow(
  host: Host,
  sessionFolder: string,
  root: string,
  file: string,
): Promise<string | undefined> {
  const answer = await host.request("app/files/review", {
    ...comparedFile(sessionFolder, root, file),
    // An edit that changes nothing, so that the answer contains the file as it is.
    steps: [{ kind: "fragment", before: "", after: "" }],
  });
  return answer.file?.after;
}

/** The file's text in a commit; undefined when it isn't text, is too large, or a partial clone lacks it. */
export async function textAt(
  host: Host,
  cwd: string,
  rev: string,
  path: string,
): Promise<string | undefined> {
  const { content } = await host.request("git/fileAt", { cwd, rev, path });
  return content === null || content.includes("\0") ? undefined : content;
}

/** The path relative to the session's folder, or the absolute path of a file outside it. */
export function pathFromFolder({ repoRoot, folder }: Place, path: string): string {
  const top = folder && `${folder}/`;
  return path.startsWith(top) ? path.slice(top.length) : `${repoRoot}/${path}`;
}

/**
 * A file's path relative to the repository, or undefined for one outside it. Tools name files relative to the
 * session's folder or by absolute path.
 */
function repositoryPath(
  path: string,
  sessionFolder: string,
  { repoRoot, folder }: Place,
): string | undefined {
  const [file, root, opened] = [path, repoRoot, sessionFolder].map((one) => one.replaceAll("\\", "/"));
  if (!file || !root || !opened) return undefined;
  if (file.startsWith(`${root}/`)) return file.slice(root.length + 1);
  // The folder may have been opened through a link.
  const inFolder = file.startsWith(`${opened}/`) ? file.slice(opened.length + 1) : file;
  if (/^(?:\/|[a-z]:)/i.test(inFolder)) return undefined;
  const parts: string[] = [];
  for (const part of `${folder}/${inFolder}`.split("/")) {
    if (part === ".." && parts.pop() === undefined) return undefined;
    if (part !== "" && part !== "." && part !== "..") parts.push(part);
  }
  return parts.join("/");
}
