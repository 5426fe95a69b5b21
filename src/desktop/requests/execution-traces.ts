/*
 * Lists, reads, configures and clears recorded execution traces for the inspector. Parameters are
 * checked strictly here, and anything out of range or of the wrong type throws the same error
 * instead of being corrected. What passes goes to the trace functions, and the two that read also
 * get the access check built when the table is made.
 */
import type { DesktopAuthSession } from "../../host/account/desktop-auth-session.ts";
import { projectMemoryAccountReader } from "../../host/memory/memory-account.ts";
import { storeRoot } from "../../host/state/state-directory.ts";
import { executionTraceAccess } from "../../host/traces/access.ts";
import {
  clearExecutionTraces,
  configureExecutionTrace,
  FLAGS,
  getExecutionTraceConfig,
} from "../../host/traces/configuration.ts";
import {
  listExecutionTraces,
  MAX_LIMIT,
  readExecutionTrace,
  type TracePage,
} from "../../host/traces/read-traces.ts";
import { isTraceId } from "../../host/traces/retention.ts";
import { t } from "../../shared/language/ui-language.ts";
import type { Requests } from "../../shared/protocol/requests.ts";
import { asRecord, type JsonRecord } from "../../shared/text/json-values.ts";
import { EXECUTION_TRACE_LIMITS, type ExecutionTraceFlags } from "../../shared/traces/execution-trace.ts";

const MAX_SESSION_ID = 512;

/** The inspector sees the traces of those sessions that the signed-in account may see. */
export function executionTraceRequests({ auth }: { auth: Pick<DesktopAuthSession, "validatedSessionUser"> }) {
  // The account is given as a callback, so building the table doesn't fix who is signed in.
  const canRead = executionTraceAccess(projectMemoryAccountReader(() => auth.validatedSessionUser()));
  return {
    "app/executionTrace/list": (params: JsonRecord) => {
      // Both readers run before anything is listed, so a bad page or filter fails without touching
      // the store.
      const request = { ...readPage(params), ...readFilter(params) };
      return { ...listExecutionTraces(request, storeRoot, canRead), config: getExecutionTraceConfig() };
    },
    "app/executionTrace/read": (params: JsonRecord) => {
      const { traceId } = params;
      if (!isTraceId(traceId)) throw invalidParams();
      // isTraceId accepts capitals too, so the id is lowered to the one form used for the lookup.
      return readExecutionTrace({ ...readPage(params), traceId: traceId.toLowerCase() }, storeRoot, canRead);
    },
    "app/executionTrace/configure": ({ patch }: JsonRecord) => ({
      config: configureExecutionTrace(readFlags(patch)),
    }),
    "app/executionTrace/clear": (params: JsonRecord, _page?: object, sent: unknown = params) => {
      // Only a request without parameters clears everything: one with parameters means something else.
      if (!asRecord(sent) || Object.keys(params).length > 0) throw invalidParams();
      clearExecutionTraces();
      return {};
    },
  } satisfies Requests;
}

/**
 * Checks the page and keeps only the fields that were sent, leaving defaults to the function that
 * reads. The comparison is with undefined, so an offset of 0 is kept: { offset: 0 } stays {
 * offset: 0 }.
 */
function readPage({ offset, limit }: JsonRecord): TracePage {
  if (!isWithin(offset, 0, EXECUTION_TRACE_LIMITS.eventsPerTrace) || !isWithin(limit, 1, MAX_LIMIT)) {
    throw invalidParams();
  }
  return { ...(offset !== undefined && { offset }), ...(limit !== undefined && { limit }) };
}

/**
 * Undefined passes, since both fields are optional. Number.isInteger refuses strings, NaN and
 * fractions, which is what makes the casts after it sound.
 */
function isWithin(value: unknown, minimum: number, maximum: number): value is number | undefined {
  if (value === undefined) return true;
  return Number.isInteger(value) && (value as number) >= minimum && (value as number) <= maximum;
}

/**
 * A blank id is an error and not "no filter", which would list more than was asked for. The id is
 * returned untrimmed, and its length is measured that way too.
 */
function readFilter({ sessionId }: JsonRecord): { sessionId?: string } {
  if (sessionId === undefined) return {};
  const isId = typeof sessionId === "string" && sessionId.trim() !== "" && sessionId.length <= MAX_SESSION_ID;
  if (!isId) throw invalidParams();
  return { sessionId };
}

/**
 * Takes a patch whole or not at all: { enabled: true, more: true } is refused, not reduced to
 * enabled. Something that isn't a record yields no entries and fails like an empty patch.
 */
function readFlags(value: unknown): Partial<ExecutionTraceFlags> {
  const entries = Object.entries(asRecord(value) ?? {});
  const isFlag = ([name, flag]: [string, unknown]) =>
    FLAGS.some((known) => known === name) && typeof flag === "boolean";
  if (entries.length === 0 || !entries.every(isFlag)) throw invalidParams();
  return Object.fromEntries(entries);
}

/**
 * Returns the error so that callers write the throw themselves, which lets the compiler narrow the
 * types after it. The text is put together per call, in the language set by then.
 */
function invalidParams(): Error {
  return new Error(t("Parâmetros do inspetor inválidos.", "Invalid execution inspector parameters."));
}
