/*
 * Turns whatever goes wrong with the sandbox service into one kind of error with a sentence for
 * the person. `refusal` reads the status and body of an unsuccessful answer into a `SandboxError`,
 * whose constructor picks the message by code. `refusalOf` later turns that error, or any other,
 * into the plain object that the page gets. A structured `failure` travels along when the service
 * said enough for one.
 */
import { productName } from "../../shared/brand/brand-record.ts";
import type { CloudFailure } from "../../shared/cloud/cloud-repositories.ts";
import type { CloudRefusal } from "../../shared/cloud/cloud-requests.ts";
import { t } from "../../shared/language/ui-language.ts";
import { asArray, asBoolean, asRecord, asString, str } from "../../shared/text/json-values.ts";

/**
 * Limits in characters for what is taken over from the service's answer, so that a long body can't
 * fill the message.
 */
const MAX_DETAIL = 200;
const MAX_CODE = 100;

type SandboxErrorCode =
  | "no-credential"
  | "invalid-url"
  | "no-model"
  | "unreachable"
  | "unauthorized"
  | "forbidden"
  | "refused"
  | "invalid-response";

interface SandboxErrorFacts {
  /** The answer's HTTP status; 0 when there was no answer. */
  status?: number;
  detail?: string | undefined;
  failure?: CloudFailure | undefined;
  refusalCode?: string | undefined;
}

/** Why the sandbox service did not do what was asked; the message is a sentence for the person. */
export class SandboxError extends Error {
  readonly code: SandboxErrorCode;
  readonly status: number;
  readonly failure: CloudFailure | undefined;
  /** The service's own code, also where it said too little for a `failure`. */
  readonly refusalCode: string | undefined;

  constructor(code: SandboxErrorCode, facts: SandboxErrorFacts = {}) {
    const { status = 0, detail, failure, refusalCode } = facts;
    super(messageFor(code, status, detail));
    this.code = code;
    this.status = status;
    this.failure = failure;
    this.refusalCode = refusalCode;
  }
}

/** Something that this program refuses by itself. */
export const refusedHere = (detail: string) => new SandboxError("refused", { detail });

const unvalidated = () => t("Não foi possível validar a sessão.", "Couldn't validate the session.");

function messageFor(code: SandboxErrorCode, status: number, detail: string | undefined): string {
  switch (code) {
    case "no-credential":
      return t(
        `Entre na sua conta pelo ${productName()} ou configure uma chave de API.`,
        `Sign in through ${productName()} or configure an API key.`,
      );
    case "invalid-url":
      return t("URL do servidor inválida.", "Invalid Server URL.");
    case "no-model":
      return t(
        "Escolha um modelo antes de criar uma sessão na nuvem.",
        "Choose a model before starting a cloud session.",
      );
    case "unreachable":
      return t("Não foi possível contatar o servidor.", "Couldn't reach the server.");
    case "unauthorized":
      return t("A sandbox não aceitou esta credencial.", "The sandbox did not accept this credential.");
    case "forbidden":
      return t(
        "Esta credencial não tem permissão para as rotas de sandbox.",
        "This credential isn't allowed on the sandbox routes.",
      );
    case "refused":
      // Status 0 with a detail is a refusal made by this program, so the sentence stands without
      // "The server answered".
      if (status === 0 && detail) return detail;
      return detail
        ? t(`O servidor respondeu ${status}: ${detail}`, `The server answered ${status}: ${detail}`)
        : t(`O servidor respondeu ${status}.`, `The server answered ${status}.`);
    case "invalid-response":
      return unvalidated();
  }
}

/** The error of an answer that is no success, of which `body` is what could be read. */
export function refusal(status: number, body: unknown): SandboxError {
  if (status === 401) return new SandboxError("unauthorized", { status });
  if (status === 403) return new SandboxError("forbidden", { status });
  // `detail` comes in three shapes: a plain string, an object with `code`, `message` and
  // `retryable`, or a list of validation errors with `loc` and `msg`.
  const said = asRecord(body)?.detail;
  const structured = asRecord(said);
  // Takes the first entry that has a message; entries without one are skipped, and the rest are
  // not reported.
  const invalid = (asArray(said) ?? []).map(asRecord).find((entry) => asString(entry?.msg));
  const isValidation = status === 422 && invalid !== undefined;
  const detail = cut(asString(said) ?? asString(structured?.message) ?? str(invalid?.msg), MAX_DETAIL);
  // The service's own code goes first. Otherwise a 422 with a validation message gets one from its
  // field: `loc: ["body", "network_access"]` gives "network_access_invalid".
  const refusalCode =
    cut(str(structured?.code), MAX_CODE) ?? (isValidation ? codeOf(invalid?.loc) : undefined);
  // Null means that nobody said whether trying again helps. A validation error counts as not
  // retryable, because the same input would be refused again.
  const retryable = asBoolean(structured?.retryable) ?? (isValidation ? false : null);
  // The page gets a `failure` with all three facts or none. A 409 with code "busy" and message
  // "Later" but no `retryable` gives no `failure`, though `refusalCode` is still "busy".
  const isWhole = refusalCode !== undefined && detail !== undefined && retryable !== null;
  const failure = isWhole ? { code: refusalCode, message: detail, retryable } : undefined;
  return new SandboxError("refused", { status, detail, failure, refusalCode });
}

/**
 * Trims before it cuts, and makes a blank text undefined so that `??` and the checks for undefined
 * pass over it.
 */
const cut = (text: string, most: number) => text.trim().slice(0, most) || undefined;

/** What a validation error is about, by the field that it names. */
function codeOf(location: unknown): string {
  const place = asArray(location) ?? [];
  // `ref` is looked for anywhere in the path, so `["body", "repositories", 0, "ref"]` matches
  // whatever the index.
  if (place.includes("ref")) return "repository_ref_invalid";
  return place.includes("network_access") ? "network_access_invalid" : "request_validation_failed";
}

/** Replaces any error in the answer to the page. */
export function refusalOf(error: unknown): CloudRefusal {
  // An error without a message, or a thrown value that is no `Error`, still gets a sentence.
  const message = (error instanceof Error ? error.message : "") || unvalidated();
  const failure = error instanceof SandboxError ? error.failure : undefined;
  return { ok: false, error: message, ...(failure && { failure }) };
}
