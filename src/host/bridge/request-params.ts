/*
 * Turns the untyped parameters of page requests into typed values, or refuses them with an error
 * in the interface language. Readers of structured values build new objects from known fields, so
 * unexpected ones are not carried along. How strict a reader is depends on its use: identities,
 * answers and permissions throw, while an invalid intent or an unknown role is dropped. The rest
 * answers questions about a turn: whether its prompt must stay literal, where its session runs,
 * and whether two paths mean one workspace.
 */
import { realpathSync } from "node:fs";
import { homedir } from "node:os";
import { resolve } from "node:path";
import type { GitPrep } from "../../shared/git/repo-info.ts";
import type { PermissionReply, QuestionAnswers } from "../../shared/interactions/interaction-requests.ts";
import { INTERACTION_LIMITS } from "../../shared/interactions/interaction-requests.ts";
import { t } from "../../shared/language/ui-language.ts";
import { parseModelThoughtLevels } from "../../shared/models/thought-levels.ts";
import type { RuleScope } from "../../shared/permissions/rule-offer.ts";
import { explicitAgentMentions } from "../../shared/prompts/agent-mentions.ts";
import { isAgentPluginId } from "../../shared/prompts/subagent-names.ts";
import type { AgentIntent } from "../../shared/protocol/agent-events.ts";
import { missingParam, required } from "../../shared/protocol/required-param.ts";
import type { SubagentIdentity } from "../../shared/subagents/subagent-definition.ts";
import { asRecord, asString, str } from "../../shared/text/json-values.ts";
import { boundedUtf8Size } from "../../shared/text/utf8-size.ts";
import type { HarnessProviderDraft } from "../models/custom-providers.ts";
import { getEntry } from "../sessions/registry-store.ts";

/**
 * Upper bound, itself allowed, for each count in an intent.
 */
const MAX_ANALYTICS_COUNT = 1_000_000;

/** The unchanged text, since a folder's name may begin or end with a blank. */
export function requiredFolder(value: unknown, name: string): string {
  // Called for its check alone: its result is trimmed, so the original value is returned instead.
  required(value, name);
  return str(value);
}

/** An unchanged id. */
export function opaqueRequired(value: unknown, name: string): string {
  const text = asString(value);
  // The empty text fails as falsy, but blanks are kept and accepted. The size is limited in UTF-8
  // bytes, not characters.
  if (text && boundedUtf8Size(text, INTERACTION_LIMITS.identityBytes) !== null) return text;
  throw new Error(t(`Parâmetro obrigatório inválido: ${name}.`, `Invalid required parameter: ${name}.`));
}

export function turnIndex(value: unknown): number {
  // 0 is the first message. Numeric text such as "1" is refused, not converted.
  if (Number.isSafeInteger(value) && (value as number) >= 0) return value as number;
  throw new Error(t("Índice de mensagem inválido.", "Invalid message index."));
}

/** The page uses another request to refuse, so a reply always allows. */
export function permissionReply(value: unknown): Exclude<PermissionReply, "reject"> {
  // "reject" ends in the same error as an unknown word.
  if (value === "once" || value === "session") return value;
  throw new Error(t("Resposta de permissão inválida.", "Invalid permission reply."));
}

export function permissionPromotion(value: unknown): { promote?: { scope: RuleScope } } {
  // No value means that no rule is wanted; a value with an unknown scope is an error, so a
  // mistaken promotion is not silently lost.
  if (value === undefined || value === null) return {};
  const scope = asRecord(value)?.scope;
  if (scope === "repo" || scope === "user") return { promote: { scope } };
  throw new Error(t("Escopo de regra inválido.", "Invalid rule scope."));
}

export function gitPrep(value: unknown): GitPrep | undefined {
  const record = asRecord(value);
  if (!record) return undefined;
  const branch = asString(record.branch);
  const baseBranch = asString(record.baseBranch);
  // Just the boolean true asks for a worktree; "true" or 1 does not. An empty branch is falsy and
  // therefore adds no field: { worktree: true, branch: "" } becomes { worktree: true }.
  return {
    worktree: record.worktree === true,
    ...(branch && { branch }),
    ...(baseBranch && { baseBranch }),
  };
}

type SearchRole = "user" | "assistant" | "toolResult";

export function readRoles(value: unknown): SearchRole[] {
  // Anything but a list reads as no roles, and unknown entries are skipped without an error.
  if (!Array.isArray(value)) return [];
  return value.filter(
    (role): role is SearchRole => role === "user" || role === "assistant" || role === "toolResult",
  );
}

export function subagentCwd(value: unknown): string {
  // Only a missing value means the home folder. null goes to required, which throws.
  return value === undefined ? homedir() : required(value, "cwd");
}

/** For each question, a list of the chosen or typed texts. */
export function answers(value: unknown): QuestionAnswers {
  if (!Array.isArray(value)) throw missingParam("answers");
  // A function, so that an error is created only when it is thrown.
  const invalid = () => new Error(t("Respostas inválidas.", "Invalid answers."));
  if (value.length > INTERACTION_LIMITS.questionCount) throw invalid();
  // Shared by the answers to all questions, so many texts that are short enough singly can still
  // be too long together.
  let budget: number = INTERACTION_LIMITS.aggregateBytes;
  return value.map((entry: unknown) => {
    if (!Array.isArray(entry) || entry.length > INTERACTION_LIMITS.optionsPerQuestion) throw invalid();
    return entry.map((answer: unknown) => {
      if (typeof answer !== "string") throw invalid();
      // The limit is whichever is smaller, that for one text or what is left in total. With 10
      // bytes left, an answer of 6 leaves 4, and one of 5 after it is refused.
      const size = boundedUtf8Size(answer, Math.min(INTERACTION_LIMITS.questionBytes, budget));
      if (size === null) {
        throw new Error(
          t(
            "A resposta é longa demais. Encurte-a, ou salve o texto em um arquivo e cite-o aqui.",
            "The answer is too long. Shorten it, or save the text in a file and name that here.",
          ),
        );
      }
      budget -= size;
      return answer;
    });
  });
}

/** The purpose of a turn that the page starts; undefined when it is invalid, since that must not stop the turn. */
export function agentIntent(value: unknown): AgentIntent | undefined {
  if (value === "implement-plan") return value;
  const record = asRecord(value);
  if (!record) return undefined;
  // Reads a whole number from minimum up to the maximum, both included; text, fractions and
  // missing fields give undefined.
  const count = (name: string, minimum = 1) => {
    const number = record[name];
    return Number.isInteger(number) &&
      (number as number) >= minimum &&
      (number as number) <= MAX_ANALYTICS_COUNT
      ? (number as number)
      : undefined;
  };
  switch (record.kind) {
    case "pull-request-create": {
      const { creationMode } = record;
      // The object is built anew, so a field such as a prompt sent along does not get into the
      // intent.
      return creationMode === "ready" || creationMode === "draft" || creationMode === "manual"
        ? { kind: record.kind, creationMode }
        : undefined;
    }
    case "pull-request-review-address": {
      const reviewCommentCount = count("reviewCommentCount");
      return reviewCommentCount === undefined ? undefined : { kind: record.kind, reviewCommentCount };
    }
    case "review-comments": {
      const commentCount = count("commentCount");
      return commentCount === undefined ? undefined : { kind: record.kind, commentCount };
    }
    case "pull-request-checks-fix": {
      const failedCheckCount = count("failedCheckCount");
      // The minimum is 0 here, so the test below must compare with undefined; a test for falsy
      // values would reject a valid 0.
      const runCount = count("runCount", 0);
      const { logsAvailable } = record;
      return failedCheckCount === undefined || runCount === undefined || typeof logsAvailable !== "boolean"
        ? undefined
        : { kind: record.kind, failedCheckCount, runCount, logsAvailable };
    }
    default:
      return undefined;
  }
}

/**
 * The prompts for these quote texts by others, such as comments and logs: an "@name" in them must not call a
 * subagent.
 */
const QUOTING_INTENTS = ["review-comments", "pull-request-review-address", "pull-request-checks-fix"];

/** Whether the agent has to get the prompt exactly as it is written. */
export function literalIntent(intent: AgentIntent | undefined): boolean {
  // "implement-plan" is a plain string and a missing intent is undefined, so typeof excludes both
  // before kind is read.
  return typeof intent === "object" && QUOTING_INTENTS.includes(intent.kind);
}

export function executionForSession(sessionId: string | undefined): "local" | "cloud" {
  // A missing session id and a session without an entry both count as local.
  return sessionId !== undefined && getEntry(sessionId)?.harness === "vorq-cloud" ? "cloud" : "local";
}

export function rejectCloudSubagents(sessionId: string | undefined, prompt: string): void {
  // Both conditions are needed: cloud sessions may run prompts without explicit mentions, and
  // local ones may have them.
  if (executionForSession(sessionId) === "cloud" && explicitAgentMentions(prompt).length > 0) {
    throw new Error(
      t(
        "Subagentes não estão disponíveis em sessões na nuvem.",
        "Subagents are unavailable in cloud sessions.",
      ),
    );
  }
}

export function subagentIdentity(value: unknown): SubagentIdentity {
  const record = asRecord(value);
  const source = asRecord(record?.source);
  const scope = source?.scope;
  const known = scope === "preset" || scope === "personal" || scope === "project" || scope === "plugin";
  const pluginId = str(source?.pluginId);
  // The plugin id is checked for the plugin scope alone; for other scopes it is ignored and left
  // out of the result, even if the page sent one.
  if (!record || !source || !known || (scope === "plugin" && !isAgentPluginId(pluginId))) {
    throw new Error(t("Origem do agente inválida.", "Invalid agent source."));
  }
  // The id and revision stay exactly as sent, while required trims the path: " /agents/a.md "
  // becomes "/agents/a.md".
  return {
    id: opaqueRequired(record.id, "identity.id"),
    revision: opaqueRequired(record.revision, "identity.revision"),
    source: {
      scope,
      path: required(source.path, "identity.source.path"),
      ...(scope === "plugin" && { pluginId }),
    },
  };
}

/** A model provider submitted by the page. Its content is checked when it is saved. */
export function harnessProviderDraft(value: unknown): HarnessProviderDraft {
  const record = asRecord(value);
  if (!record) throw new Error(t("Provedor inválido.", "Invalid provider."));
  const { api } = record;
  if (api !== "openai-responses" && api !== "openai-completions" && api !== "anthropic-messages") {
    throw new Error(t("Protocolo de provedor inválido.", "Invalid provider protocol."));
  }
  // A value that is not a list gives no models, whereas a list with a bad model can still throw in
  // providerModelDraft.
  const models = Array.isArray(record.models) ? record.models.map(providerModelDraft) : [];
  // A blank id is left out of the draft instead of being passed on as empty text. An empty apiKey,
  // by contrast, is kept, so it can be told from one that was not sent.
  const id = str(record.id).trim();
  return {
    ...(id && { id }),
    name: str(record.name),
    baseUrl: str(record.baseUrl),
    api,
    ...(typeof record.apiKey === "string" && { apiKey: record.apiKey }),
    clearApiKey: record.clearApiKey === true,
    models,
    ...(record.seen !== undefined && { seen: record.seen }),
  };
}

function providerModelDraft(value: unknown): HarnessProviderDraft["models"][number] {
  // An entry that is not a record becomes a draft with empty fields, so the list keeps its length
  // and order.
  const record = asRecord(value) ?? {};
  const { supportsImages } = record;
  const thoughtLevels =
    record.thoughtLevels === undefined ? undefined : parseModelThoughtLevels(record.thoughtLevels);
  // null stands for levels that were given but are invalid; undefined means that none were given,
  // which is allowed.
  if (thoughtLevels === null) {
    throw new Error(t("Esforços de raciocínio inválidos.", "Invalid reasoning efforts."));
  }
  if (supportsImages !== undefined && typeof supportsImages !== "boolean") {
    throw new Error(t("Capacidade de imagens inválida.", "Invalid image capability."));
  }
  // NaN, infinity and numeric text become 0. Negative numbers pass, since just finiteness is
  // tested.
  const number = (field: unknown) => (Number.isFinite(field) ? (field as number) : 0);
  return {
    id: str(record.id),
    name: str(record.name),
    contextWindow: number(record.contextWindow),
    maxTokens: number(record.maxTokens),
    ...(supportsImages !== undefined && { supportsImages }),
    ...(thoughtLevels && { thoughtLevels }),
  };
}

/** Equal for two paths exactly when they lead to the same folder. */
export function scheduledWorkspaceIdentity(path: string, platform = process.platform): string {
  // Makes the path absolute and removes "..", doubled separators and a trailing slash by text
  // alone, which gives a usable identity even when the disk lookup fails.
  let identity = resolve(path);
  try {
    // Follows links, so a link and its target give one identity. Any failure of the lookup, not
    // just a missing folder, keeps the resolved path.
    identity = realpathSync.native(identity);
  } catch {
    // A folder that does not exist is identified by its path.
  }
  // On Windows "C:\Shop" and "c:\shop" have to match. The platform parameter decides this step
  // alone; resolve follows the system that is running.
  return platform === "win32" ? identity.toLowerCase() : identity;
}
