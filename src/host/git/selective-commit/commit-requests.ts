/*
 * Checks the untyped parameters of each request and passes them on to the functions that inspect,
 * preview, commit, push and stop. A snapshot from inspecting goes back with the selection to
 * preview or commit, so that both can tell whether the folder has changed since. Commits and
 * pushes run inside `worktrees.mutate`, and its stop signal goes along to each step.
 */
import { isAbsolute } from "node:path";
import type {
  CommitPreview,
  CommitResult,
  CommitSelectionItem,
} from "../../../shared/git/commit-selection.ts";
import { t } from "../../../shared/language/ui-language.ts";
import type { Requests } from "../../../shared/protocol/requests.ts";
import { errorMessage } from "../../../shared/text/error-message.ts";
import { asArray, asRecord, type JsonRecord, str } from "../../../shared/text/json-values.ts";
import { commitSelected, previewCommitSelection, readCommitScope } from "./commit.ts";
import { pushCommitted } from "./push-committed.ts";
import type { Worktrees } from "./worktrees.ts";

const MAX_PATH_CHARS = 16_384;
const MAX_ITEMS = 2000;
const MAX_BRANCH_CHARS = 200;
const MAX_SNAPSHOT_CHARS = 128;
const MAX_MODEL_CHARS = 512;
const MAX_MESSAGE_CHARS = 65_536;
/**
 * Short hashes and names such as "HEAD" don't match, so a push request has to name one exact
 * commit.
 */
const FULL_COMMIT = /^[0-9a-f]{40,64}$/;

/** Writes a commit message; without a model it chooses one itself. */
type MessageWriter = (preview: CommitPreview, model: string | undefined) => Promise<string>;

/** The requests from the changes in a folder to a published commit. */
export function commitRequests(worktrees: Worktrees, writeMessage: MessageWriter) {
  const preview = (params: JsonRecord) =>
    previewCommitSelection(worktrees, readDir(params), ...readSelected(params));
  return {
    "app/git/inspect": (params: JsonRecord) => readCommitScope(worktrees, readDir(params)),
    "app/git/preview": preview,
    "app/git/generateMessage": async (params: JsonRecord) => {
      // A missing or empty model becomes undefined, while one of only spaces is refused by `text`.
      const model = params.model ? text(params.model, MAX_MODEL_CHARS) : undefined;
      return { message: await writeMessage(await preview(params), model) };
    },
    "app/git/commit": (params: JsonRecord) => {
      const dir = readDir(params);
      // All parameters are read before `mutate`, so a malformed request fails without starting an
      // operation.
      const selected = readSelected(params);
      const message = text(params.message, MAX_MESSAGE_CHARS);
      // A string "false" would count as true below and push the commit.
      if (params.push !== undefined && typeof params.push !== "boolean") throw invalid();
      return worktrees.mutate(dir, async (stop) => {
        const result = await commitSelected(worktrees, dir, ...selected, message, stop);
        return params.push ? published(dir, result, stop) : result;
      });
    },
    "app/git/stop": async (params: JsonRecord) => {
      await worktrees.stop(readDir(params));
      return {};
    },
    "app/git/push": (params: JsonRecord) => {
      const dir = readDir(params);
      const branch = text(params.branch, MAX_BRANCH_CHARS);
      const sha = str(params.sha);
      if (!FULL_COMMIT.test(sha)) throw invalid();
      return worktrees.mutate(dir, async (stop) => {
        // A failed push is an answer with `ok: false`; invalid parameters throw before this point.
        try {
          await pushCommitted(dir, branch, sha, stop);
          return { ok: true as const };
        } catch (error) {
          return { ok: false as const, error: errorMessage(error) };
        }
      });
    },
  } satisfies Requests;
}

/** Pushes a commit. If anything went wrong with it, it is not pushed until the person has seen that. */
async function published(dir: string, result: CommitResult, stop: AbortSignal): Promise<CommitResult> {
  const { committed, sha, branch, error } = result;
  // When a post-commit hook fails, for example, `committed` is true but `error` is set, so the
  // result goes back without `pushed`.
  if (!committed || error !== undefined || sha === undefined || branch === undefined) return result;
  try {
    await pushCommitted(dir, branch, sha, stop);
    return { ...result, pushed: true };
  } catch (failure) {
    // The commit remains, so `committed` and `sha` are kept beside the error and the push can be
    // requested again alone.
    return { ...result, pushed: false, error: errorMessage(failure) };
  }
}

function readDir({ dir }: JsonRecord): string {
  const path = text(dir, MAX_PATH_CHARS);
  // A relative path would depend on the folder in which the host process runs.
  if (!isAbsolute(path)) throw invalid();
  return path;
}

function readSelected(params: JsonRecord): [snapshot: string, selection: CommitSelectionItem[]] {
  return [text(params.snapshot, MAX_SNAPSHOT_CHARS), readSelection(params.selection)];
}

function readSelection(value: unknown): CommitSelectionItem[] {
  const items = (asArray(value) ?? []).map((entry): CommitSelectionItem => {
    const item = asRecord(entry);
    const source = item?.source;
    if (source !== "staged" && source !== "workingTree") throw invalid();
    return { path: text(item?.path, MAX_PATH_CHARS), source };
  });
  // Only paths are compared: the same path once as "staged" and once as "workingTree" gives a set
  // of 1 for 2 items and is refused.
  const isOnceEach = new Set(items.map(({ path }) => path)).size === items.length;
  if (items.length < 1 || items.length > MAX_ITEMS || !isOnceEach) throw invalid();
  return items;
}

function text(value: unknown, limit: number): string {
  // Trimming only tests for blank text; the value is returned with its outer spaces, which can
  // belong to a file name.
  if (typeof value !== "string" || value.trim() === "" || value.includes("\0") || value.length > limit) {
    throw invalid();
  }
  return value;
}

const invalid = () => new Error(t("Parâmetros de commit inválidos.", "Invalid commit parameters."));
