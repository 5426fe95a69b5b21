/*
 * Answers the requests that read and change project memory, and the default for the account. The
 * account is looked up first, and for a project then the scope, from the folder and the session. A
 * read without a scope answers with a null state and a reason, whereas a change throws a
 * translated message. What the page saw is checked for its form here and compared by the store,
 * and only a change that the store accepts is reported to the running sessions.
 */
import { t } from "../../../shared/language/ui-language.ts";
import type { Requests } from "../../../shared/protocol/requests.ts";
import { asString, type JsonRecord } from "../../../shared/text/json-values.ts";
import type { ProjectMemoryAccount, ProjectMemoryScope } from "../../memory/memory-scope.ts";
import { resolveMemoryScope } from "../../memory/memory-scope.ts";
import type { ProjectMemoryStore } from "../../memory/memory-store.ts";
import { getEntry } from "../../sessions/registry-store.ts";

interface ProjectMemoryContext {
  /**
   * Asked again for each request, so a sign-in or sign-out in between counts at once.
   */
  account(): ProjectMemoryAccount | undefined;
  store(): ProjectMemoryStore;
  /** Called so that running sessions read the memory again. */
  changed(): void;
}

/**
 * The checks give these in order: no account, no usable folder, and a session that can't have the
 * project's memory.
 */
type ScopeProblem = "sign-in" | "project" | "unsupported";

/** Every change contains the state that the page saw, and is refused when that is out of date. */
export function projectMemoryHandlers(context: ProjectMemoryContext) {
  // The store has already made the change when this is called, as its result is the argument. If
  // the store throws, changed isn't called.
  const change = <State>(state: State) => {
    context.changed();
    return { state };
  };
  // A scope is an object and a problem is a string, which is how the two are told apart. All three
  // problems lead to the same message.
  const scopeToChange = (params: JsonRecord) => {
    const scope = resolveRequestScope(context, params);
    if (typeof scope !== "string") return scope;
    throw new Error(
      t(
        "A memória exige uma conta verificada e um projeto local. Atualize esta página.",
        "Memory requires a verified account and a local project. Refresh this page.",
      ),
    );
  };

  return {
    "memory/defaults": () => {
      const account = context.account();
      return account
        ? { state: context.store().inspectDefaults(account) }
        : { state: null, reason: "sign-in" satisfies ScopeProblem };
    },
    "memory/setDefaults": (params: JsonRecord) => {
      const account = context.account();
      if (!account) {
        throw new Error(
          t(
            "A memória exige uma conta verificada. Entre na sua conta e atualize esta página.",
            "Memory requires a verified account. Sign in and refresh this page.",
          ),
        );
      }
      // The guard is checked before the choice, so a request that lacks both is told to refresh.
      const guard = defaultsGuard(params);
      if (typeof params.enabled !== "boolean") throw invalidChoice();
      return change(context.store().setDefaults(account, { ...guard, enabled: params.enabled }));
    },
    "memory/list": (params: JsonRecord) => {
      const scope = resolveRequestScope(context, params);
      return typeof scope === "string"
        ? { state: null, reason: scope }
        : { state: context.store().inspect(scope) };
    },
    "memory/setEnabled": (params: JsonRecord) => {
      const scope = scopeToChange(params);
      const { enabled } = params;
      // Here null is a third choice beside true and false, which the account default doesn't take.
      // A missing value is undefined and is refused.
      if (typeof enabled !== "boolean" && enabled !== null) throw invalidChoice();
      return change(context.store().setEnabled(scope, scopeGuard(params), enabled));
    },
    "memory/save": (params: JsonRecord) => {
      const scope = scopeToChange(params);
      const { text, id } = params;
      // The id may be left out, but null is refused, being neither undefined nor a string.
      if (typeof text !== "string" || (id !== undefined && typeof id !== "string")) {
        throw new Error(t("Preferência de memória inválida.", "Invalid memory preference."));
      }
      return change(context.store().save(scope, scopeGuard(params), text, id));
    },
    "memory/delete": (params: JsonRecord) => {
      const scope = scopeToChange(params);
      if (typeof params.id !== "string") throw new Error(t("Memória inválida.", "Invalid memory."));
      return change(context.store().delete(scope, scopeGuard(params), params.id));
    },
    "memory/clear": (params: JsonRecord) =>
      change(context.store().clear(scopeToChange(params), scopeGuard(params))),
  } satisfies Requests;
}

/**
 * Finds the scope for a request, or the first reason against it. Without a session the folder
 * decides alone; with one, the session must also be known, local and of the same scope.
 */
function resolveRequestScope(
  context: ProjectMemoryContext,
  params: JsonRecord,
): ProjectMemoryScope | ScopeProblem {
  const account = context.account();
  if (!account) return "sign-in";
  const cwd = asString(params.cwd);
  if (!cwd?.trim()) return "project";
  const scope = resolveMemoryScope(cwd, account);
  if (!scope) return "project";
  // Only undefined skips the checks of the session; null does not.
  if (params.sessionId === undefined) return scope;

  const sessionId = asString(params.sessionId);
  const entry = sessionId && getEntry(sessionId);
  // There is no project memory for cloud and remote sessions, and for those of subagents.
  if (!entry || entry.subagent || entry.harness) return "unsupported";
  // A session without a stored scope counts as one of the requested scope, so that only its folder
  // is left to decide. If it is bound to "other", it is refused even when the folder is the same.
  const bound = entry.projectMemoryScopeId ?? scope.id;
  // The session's own folder is resolved too, so a page can't pair a session with the folder of
  // another project.
  return bound === scope.id && resolveMemoryScope(entry.cwd, account)?.id === scope.id
    ? scope
    : "unsupported";
}

/**
 * Takes 0 and 7, but not -1, 1.5 or "7". Number.isSafeInteger also rules out what isn't a number,
 * so the cast after it holds.
 */
const isRevision = (value: unknown): value is number => Number.isSafeInteger(value) && (value as number) >= 0;

/**
 * Picks the checked fields out of the request. The default's revision may be missing, but a
 * malformed one isn't ignored: with -1 the code falls through to the error.
 */
function scopeGuard({ expectedScopeId, expectedRevision, expectedDefaultRevision }: JsonRecord) {
  const id = asString(expectedScopeId);
  if (id && isRevision(expectedRevision)) {
    if (expectedDefaultRevision === undefined) return { expectedScopeId: id, expectedRevision };
    if (isRevision(expectedDefaultRevision)) {
      return { expectedScopeId: id, expectedRevision, expectedDefaultRevision };
    }
  }
  throw new Error(
    t("Atualize a memória do projeto antes de alterá-la.", "Refresh project memory before changing it."),
  );
}

function defaultsGuard({ expectedDefaultsId, expectedRevision }: JsonRecord) {
  const id = asString(expectedDefaultsId);
  if (id && isRevision(expectedRevision)) return { expectedDefaultsId: id, expectedRevision };
  throw new Error(
    t(
      "Atualize o padrão de memória da conta antes de alterá-lo.",
      "Refresh the account memory default before changing it.",
    ),
  );
}

function invalidChoice(): Error {
  return new Error(t("Escolha se deseja ativar a memória.", "Choose whether to enable memory."));
}
