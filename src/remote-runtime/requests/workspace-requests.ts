/*
 * Answers requests about files, skills and git in the attached folder by handing them to the
 * host's own handlers. Each request passes the same gate first: its method is looked up, its
 * folders are resolved and placed inside the root, and for git methods the repository is checked
 * as well. The handlers then check the remaining texts, revisions and paths, so they can rely on
 * the folders they get.
 */
import { realpath } from "node:fs/promises";
import { dirname, isAbsolute, normalize } from "node:path";
import { NOOP_ANALYTICS } from "../../host/analytics/events.ts";
import { workspaceRequests } from "../../host/bridge/requests/workspace.ts";
import { isInsideProject } from "../../host/files/path-containment.ts";
import { createLinkedWorktrees } from "../../host/git/linked-worktrees.ts";
import { repositoryFolders } from "../../host/git/repository.ts";
import { commitRequests } from "../../host/git/selective-commit/commit-requests.ts";
import { Worktrees } from "../../host/git/selective-commit/worktrees.ts";
import { reconstructReviewFile } from "../../host/review/reconstruct-file.ts";
import { listSkills } from "../../host/skills/skill-list.ts";
import { skillPrompt } from "../../host/skills/skill-prompt.ts";
import { t } from "../../shared/language/ui-language.ts";
import type { RemoteMethod } from "../../shared/protocol/method-tables.ts";
import { asArray, type JsonRecord, str } from "../../shared/text/json-values.ts";
import { folderInside } from "./inside.ts";

const MAX_TEXT = 16_384;
const MAX_REVISION = 1024;
const MAX_QUERY = 4096;
const MAX_FOLDERS = 200;
const MAX_ARGUMENTS = 512 * 1024;

/** The folders of a request are real ones inside the attached folder. */
type Placed = JsonRecord & { cwd: string; dir: string; dirs: string[] };
type Handler = (params: Placed) => unknown;

/** Answers pages' requests about the attached folder, with the same code as on the desktop. */
export function remoteFolderRequests(root: string): (method: string, params: JsonRecord) => Promise<unknown> {
  const folder = workspaceRequests({ analytics: NOOP_ANALYTICS });
  // Commit messages are written on the desktop, also for this folder, since the model is there.
  const refuseMessage = () => {
    // Serves both as the message writer given to commitRequests and as the handler of
    // app/git/generateMessage, so either way ends in this error.
    throw new Error(
      t(
        "Escreva uma mensagem de commit manualmente. A geração de mensagens ainda não está disponível em pastas remotas.",
        "Write a commit message manually. Message generation is not yet available in remote folders.",
      ),
    );
  };
  const commits = commitRequests(new Worktrees(), refuseMessage);
  const linkedWorktrees = createLinkedWorktrees();
  const prompt: Handler = async ({ cwd, name, args, display }) => ({
    prompt: await skillPrompt(
      cwd,
      required(name),
      text(args, MAX_ARGUMENTS),
      // As long as the arguments may be, since it repeats them.
      display === undefined ? undefined : text(display, MAX_ARGUMENTS),
    ),
  });
  // The first half of the type makes a missing RemoteMethod a compile error, the second admits
  // further names. The refusal of app/git/generateMessage stands after the spread of the commit
  // handlers, so that it wins over an entry of the same name there.
  const handlers: Record<RemoteMethod, Handler> & Record<string, Handler> = {
    "git/info": folder["git/info"],
    "git/branches": folder["git/branches"],
    "git/commits": ({ cwd, range, published, limit }) =>
      folder["git/commits"]({
        cwd,
        limit,
        published: revision(published),
        ...(revision(range) && { range }),
      }),
    "git/changes": (params) => folder["git/changes"]({ ...params, range: requiredRevision(params.range) }),
    "git/fileAt": (params) =>
      folder["git/fileAt"]({
        ...params,
        rev: requiredRevision(params.rev),
        path: repositoryPath(params.path),
      }),
    "git/validateBranch": (params) => folder["git/validateBranch"]({ ...params, name: text(params.name) }),
    "git/suggest": folder["git/suggest"],
    "workspace/searchFiles": (params) =>
      folder["workspace/searchFiles"]({ ...params, query: text(params.query, MAX_QUERY) }),
    "skills/list": async ({ cwd }) => ({ skills: await listSkills(cwd) }),
    "skills/prompt": prompt,
    "prompt/resolve": prompt,
    "app/files/review": async ({ cwd, path, steps }) => {
      // The path is held to cwd, which may be narrower than the attached folder.
      const file = await reconstructReviewFile(cwd, await reviewPath(cwd, required(path)), steps);
      return file ? { file } : {};
    },
    "app/git/worktrees": async ({ dirs }) => {
      // The general check before a handler looks at cwd and dir only, so each folder of the list
      // is checked here.
      await Promise.all(dirs.map((dir) => refuseOutsideRepository(root, dir)));
      return { worktrees: await linkedWorktrees(dirs) };
    },
    ...commits,
    "app/git/generateMessage": refuseMessage,
  };

  return async (method, params) => {
    // Without hasOwn, a method called "toString" would find the function that every object
    // inherits.
    const handler = Object.hasOwn(handlers, method) ? handlers[method] : undefined;
    if (!handler) {
      throw new Error(
        t(
          `Método de pasta remota não suportado: ${method}`,
          `Unsupported remote workspace method: ${method}`,
        ),
      );
    }
    // The spread comes first, so that the resolved folders replace those of the request. A missing
    // cwd or dir means the attached folder, and missing dirs an empty list.
    const placed: Placed = {
      ...params,
      cwd: await placedFolder(root, params.cwd ?? root),
      dir: await placedFolder(root, params.dir ?? root),
      dirs: await placedFolders(root, params.dirs ?? []),
    };
    // The git/ methods work in cwd and the commit methods in dir, so each kind has its own folder
    // checked before its handler runs.
    if (method.startsWith("git/")) await refuseOutsideRepository(root, placed.cwd);
    if (method in commits) await refuseOutsideRepository(root, placed.dir);
    return handler(placed);
  };
}

async function placedFolder(root: string, value: unknown): Promise<string> {
  const path = required(value);
  if (!isAbsolute(path)) throw invalid();
  // A path that doesn't exist gets the same error as one that leads outside or isn't a folder.
  const found = await folderInside(root, path).catch(() => null);
  if (!found || "problem" in found) throw outside();
  return found.folder;
}

async function placedFolders(root: string, value: unknown): Promise<string[]> {
  const folders = asArray(value);
  if (!folders || folders.length > MAX_FOLDERS) throw invalid();
  // One bad folder refuses the whole list.
  return Promise.all(folders.map((folder) => placedFolder(root, folder)));
}

/** Git works on the whole repository, so that has to be inside the attached folder too. */
async function refuseOutsideRepository(root: string, folder: string): Promise<void> {
  const repository = await repositoryFolders(folder);
  // A folder without a repository passes. With /home/a/project attached and the repository at
  // /home/a, the request is refused, although the folder itself is inside.
  if (!repository || isInsideProject(repository.root, root)) return;
  throw new Error(
    t(
      "O repositório está fora da pasta conectada. Conecte diretamente à raiz do repositório.",
      "The repository is outside the connected folder. Attach directly to the repository root.",
    ),
  );
}

/** The path as it was given, since the file itself may be gone. */
async function reviewPath(folder: string, path: string): Promise<string> {
  // Normalizing takes out the dots before the comparison: in /w, the path /w/../etc/x becomes
  // /etc/x and is refused.
  if (!isAbsolute(path) || !isInsideProject(normalize(path), folder)) throw outside();
  // Climbs to the nearest place that exists and resolves its links. For /w/gone/a.txt without the
  // folder "gone", it tries the file, then /w/gone, then /w, which is inside, so the path is
  // accepted. If a link on the way leads out of the folder, that place resolves outside and the
  // path is refused.
  for (let place = path; ; place = dirname(place)) {
    const found = await realpath(place).catch((error: NodeJS.ErrnoException) => {
      // Only a missing place lets the climb go on; other errors, such as a denied permission, end
      // the request.
      if (error.code === "ENOENT") return null;
      throw error;
    });
    if (found !== null) {
      if (isInsideProject(found, folder)) return path;
      throw outside();
    }
    // The top folder is its own parent, so without this line the loop wouldn't end there.
    if (dirname(place) === place) throw outside();
  }
}

function text(value: unknown, limit = MAX_TEXT): string {
  // Undefined and null count as an empty text; callers that need content use required() instead.
  const given = value ?? "";
  if (typeof given !== "string" || given.includes("\0") || given.length > limit) throw invalid();
  return given;
}

function required(value: unknown, limit?: number): string {
  if (str(value).trim() === "") throw invalid();
  return text(value, limit);
}

/** Throws for a name that git could take for an option. */
function revision(value: unknown): string {
  // An empty text passes, which lets git/commits go without a range; requiredRevision refuses it.
  // "--output=x" fails on its first character.
  const named = text(value, MAX_REVISION);
  if (named.startsWith("-") || /[\r\n]/.test(named)) throw invalid();
  return named;
}

const requiredRevision = (value: unknown) => revision(required(value));

function repositoryPath(value: unknown): string {
  const path = required(value);
  // Both kinds of slash separate parts, so "a\..\b" is refused like "a/../b", while "a..b" is an
  // ordinary name. A leading colon has a special meaning in git's paths.
  if (isAbsolute(path) || path.startsWith(":") || path.split(/[/\\]/).includes("..")) throw invalid();
  return path;
}

const invalid = () => new Error(t("Parâmetros remotos inválidos.", "Invalid remote workspace parameters."));

const outside = () =>
  new Error(
    t(
      "O caminho deve estar dentro da pasta remota conectada.",
      "The path must be inside the connected remote folder.",
    ),
  );
