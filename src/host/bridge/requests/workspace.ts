/*
 * Answers the page's requests about the working folder: its git state, picking and recalling
 * folders, searching files and opening a review of changes. Handlers turn untyped parameters into
 * typed arguments and leave the work to the git modules or to the host environment. Most git
 * handlers share `folder`, which insists on a folder, while the search accepts a request without
 * one.
 */
import { basename, dirname } from "node:path";
import type { Requests } from "../../../shared/protocol/requests.ts";
import { required } from "../../../shared/protocol/required-param.ts";
import { asRecord, asString, type JsonRecord, str } from "../../../shared/text/json-values.ts";
import { ANALYTICS_EVENTS, boundSink, recordEvent } from "../../analytics/events.ts";
import { hostEnvironment } from "../../environment/environment.ts";
import { DEFAULT_FILE_LIMIT } from "../../files/file-search.ts";
import { generatedBranchName, validateBranch } from "../../git/branch-names.ts";
import { localBranches } from "../../git/branches.ts";
import { repoInfo, repositoryRefusal } from "../../git/repository.ts";
import { repoChanges, repoCommits, repoFileAt } from "../../git/review-queries.ts";
import { listRecentDirs, recordRecentDir } from "../../sessions/recent-folders.ts";
import type { BridgeServices } from "../bridge-services.ts";
import { requiredFolder } from "../request-params.ts";

const MAX_FILE_LIMIT = 200;

export function workspaceRequests(services: Pick<BridgeServices, "analytics">) {
  const folder = (params: JsonRecord) => requiredFolder(params.cwd, "cwd");
  return {
    "git/info": async (params: JsonRecord) => {
      // The refusal is looked up only when no repository was found. An empty answer therefore
      // means that there is neither a repository nor a reason to report.
      const repo = await repoInfo(folder(params), params.isBrief === true);
      if (repo) return { repo };
      const refusal = await repositoryRefusal(folder(params));
      return refusal === undefined ? {} : { refusal };
    },
    "git/branches": async (params: JsonRecord) => ({ branches: await localBranches(folder(params)) }),
    "git/commits": async (params: JsonRecord) => ({
      commits: await repoCommits(
        folder(params),
        typeof params.range === "string" ? params.range : undefined,
        typeof params.limit === "number" ? params.limit : undefined,
        str(params.published),
      ),
    }),
    "git/changes": async (params: JsonRecord) => ({
      changes: await repoChanges(folder(params), str(params.range)),
    }),
    "git/fileAt": async (params: JsonRecord) => ({
      content: await repoFileAt(folder(params), str(params.rev), str(params.path)),
    }),
    "git/validateBranch": (params: JsonRecord) => validateBranch(folder(params), str(params.name)),
    "git/suggest": async (params: JsonRecord) => ({ branch: await generatedBranchName(folder(params)) }),
    "workspace/folders": () => ({ folders: hostEnvironment().workspaceFolders() }),
    "workspace/pickFolder": async () => {
      const picked = await hostEnvironment().pickFolder();
      // Without a choice nothing is recorded, and the answer has no path.
      if (!picked) return {};
      // Some dialogs complete a path if a folder contains only one other, which in a new project is git's.
      const path = basename(picked) === ".git" ? dirname(picked) : picked;
      // Recorded after the correction, so picking "/work/app/.git" puts "/work/app" among the
      // recent folders.
      recordRecentDir(path);
      return { path };
    },
    "workspace/recents": async () => ({ dirs: await listRecentDirs() }),
    "workspace/reviewChanges": (params: JsonRecord) => reviewChanges(services, params),
    "workspace/searchFiles": async (params: JsonRecord) => {
      // `Number.isFinite` is false for strings, NaN and a missing value, which all fall back to
      // the default. A limit of 2.9 becomes 2.
      const wanted = Number.isFinite(params.limit) ? Math.trunc(params.limit as number) : DEFAULT_FILE_LIMIT;
      // Keeps the limit from 1 to 200: 0 becomes 1 and 1000 becomes 200. The default passes
      // through the same bounds.
      const limit = Math.min(MAX_FILE_LIMIT, Math.max(1, wanted));
      const files = await hostEnvironment().searchFiles(
        str(params.query),
        asString(params.cwd) ?? undefined,
        limit,
      );
      return { files };
    },
  } satisfies Requests;
}

async function reviewChanges(
  services: Pick<BridgeServices, "analytics">,
  params: JsonRecord,
): Promise<Record<string, never>> {
  // Bound before the wait, so the event below goes to the sink that was obtained when the request
  // came in.
  const analytics = boundSink(services.analytics);
  const file = asRecord(params.file);
  await hostEnvironment().reviewChanges(
    file
      ? { path: required(file.path, "file.path"), before: str(file.before), after: str(file.after) }
      : undefined,
  );
  // Recorded after the host has opened the review; if that rejects, no event is written.
  recordEvent(analytics, ANALYTICS_EVENTS.reviewOpened, { review_scope: file ? "file" : "workspace" });
  return {};
}
