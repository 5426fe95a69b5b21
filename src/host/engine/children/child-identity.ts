/*
 * Questions a started child through two requests: one for the id and file of its conversation, one
 * to set its model. The two treat failure differently. A bad identity throws a translated error
 * and ends the opening, while a refused model is only logged and answered with false, so a caller
 * can go on with the model the child already has.
 */
import { productName } from "../../../shared/brand/brand-record.ts";
import { INTERACTION_LIMITS } from "../../../shared/interactions/interaction-requests.ts";
import { t } from "../../../shared/language/ui-language.ts";
import { errorMessage } from "../../../shared/text/error-message.ts";
import { boundedSessionId } from "../../../shared/text/session-text.ts";
import { boundedUtf8Size } from "../../../shared/text/utf8-size.ts";
import { log } from "../../diagnostics/log.ts";
import type { HarnessChild } from "../../harness/child/harness-child.ts";
import type { HarnessSpawn } from "../../harness/child/preparation/prepared-spawn.ts";

export interface ChildIdentity {
  id: string;
  /** The conversation's file; "" when the child reports none. */
  file: string;
}

/** Asks the child which conversation it serves. */
export async function identifyChild(child: HarnessChild): Promise<ChildIdentity> {
  const state = await child.request("get_state");
  const id = boundedSessionId(state.sessionId, INTERACTION_LIMITS.identityBytes);
  if (id === null) throw new Error(invalidIdentity());
  // A missing file is no error: it becomes "", and recordConversation then stores nothing.
  const file = state.sessionFile ?? "";
  if (typeof file !== "string" || boundedUtf8Size(file, INTERACTION_LIMITS.resourceBytes) === null) {
    throw new Error(invalidConversationFile());
  }
  return { id, file };
}

/** Tells the child to use this model. False when it refuses and keeps its own. */
export function selectPreparedModel(
  child: HarnessChild,
  model: Pick<HarnessSpawn, "providerId" | "providerModelId" | "modelId">,
): Promise<boolean> {
  // The child gets providerModelId under the key `modelId`; the spawn's own modelId serves only
  // the log line.
  const selection = { provider: model.providerId, modelId: model.providerModelId };
  // Both outcomes are handled in one `then`, so a rejected request becomes false and callers need
  // no catch.
  return child.request("set_model", selection).then(
    () => true,
    (error) => {
      logModelFailure(model.modelId, error);
      return false;
    },
  );
}

export function logModelFailure(selector: string, error: unknown): void {
  log("omp", `falha ao selecionar o modelo ${selector}:`, errorMessage(error));
}

/**
 * A function, so that the language and product name are read when the error is thrown.
 */
const invalidIdentity = () =>
  t(
    `O agente do ${productName()} não informou um id de sessão válido dentro do limite seguro.`,
    `The ${productName()} agent didn't provide a valid session ID within the safe limit.`,
  );

const invalidConversationFile = () =>
  t(
    `O agente do ${productName()} informou um caminho de sessão inválido ou acima do limite seguro.`,
    `The ${productName()} agent reported an invalid session path or one above the safe limit.`,
  );
