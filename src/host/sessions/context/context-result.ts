import {
  DEFAULT_SESSION_CONTEXT_BYTES,
  parseReadSessionContextInput,
  type SessionContextStrategy,
} from "./context-input.ts";
import { byteLength, longestPrefix } from "./excerpt-text.ts";
import {
  collectExcerpts,
  isMessage,
  placeOf,
  type SessionContextExcerpt,
  type SessionHistory,
  selectLocalExcerpts,
} from "./excerpts.ts";
import {
  type ExtractedContext,
  extractWithTimeout,
  type SessionContextExtractor,
  throwIfAborted,
  UNTRUSTED_CONTEXT_WARNING,
} from "./model-pass.ts";

export interface ReadSessionContextResult {
  trust: "untrusted";
  warning: string;
  sessionId: string;
  strategy: SessionContextStrategy;
  /** "fallback": a model was asked, but its answer could not be used. */
  source: "local" | "model" | "fallback";
  /** The model's notes. */
  content?: string;
  excerpts: SessionContextExcerpt[];
  truncated: boolean;
}

export interface SessionContextOptions extends SessionHistory {
  input: unknown;
  /** The caller has already left out part of the history. */
  historyTruncated?: boolean;
  extractor?: SessionContextExtractor;
  extractionTimeoutMs?: number;
  signal?: AbortSignal;
}

const MAX_EXTRACTION_MS = 240_000;
/** The part of the answer's size that the model's notes may take. */
const CONTENT_SHARE = 0.75;

/** Answers a question from an earlier session. Its history is treated as evidence, never as instructions. */
export async function buildReadSessionContextResult(
  options: SessionContextOptions,
): Promise<ReadSessionContextResult> {
  const { signal, extractor, extractionTimeoutMs = MAX_EXTRACTION_MS } = options;
  const checkAborted = () => throwIfAborted(signal);
  checkAborted();
  const input = parseReadSessionContextInput(options.input);
  const { sessionId, strategy, query, maxBytes = DEFAULT_SESSION_CONTEXT_BYTES } = input;
  const { candidates, truncated } = collectExcerpts(options, strategy, query, checkAborted);
  const local = selectLocalExcerpts(candidates, strategy, query);
  const isCut = truncated || options.historyTruncated === true;
  const answer = (source: ReadSessionContextResult["source"], told: ExtractedContext) =>
    fitResult(
      {
        trust: "untrusted",
        warning: UNTRUSTED_CONTEXT_WARNING,
        sessionId,
        strategy,
        source,
        ...(told.content && { content: told.content }),
        excerpts: told.excerpts,
        truncated: isCut || told.truncated === true,
      },
      maxBytes,
    );
  if (!extractor || candidates.length === 0) return answer("local", { excerpts: local });

  const timeout = Number.isFinite(extractionTimeoutMs) ? extractionTimeoutMs : MAX_EXTRACTION_MS;
  const limit = Math.min(Math.max(timeout, 1), MAX_EXTRACTION_MS);
  const extracted = await extractWithTimeout(extractor, input, candidates, signal, limit);
  checkAborted();
  return extracted ? answer("model", extracted) : answer("fallback", { excerpts: local });
}

/** Cuts the result to `limit` bytes of JSON: first the notes, then the least important excerpts. */
function fitResult(result: ReadSessionContextResult, limit: number): ReadSessionContextResult {
  const fitted: ReadSessionContextResult = { ...result, excerpts: [] };
  const { content } = result;
  if (content) {
    const sizeWith = (text: string) => byteLength({ ...fitted, content: text });
    const contentLimit = Math.max(sizeWith(""), Math.floor(CONTENT_SHARE * limit));
    fitted.content = longestPrefix(content, (prefix) => sizeWith(prefix) <= contentLimit);
    fitted.truncated ||= fitted.content !== content;
  }

  const isHandoff = result.strategy === "handoff";
  // A handoff keeps the newest messages.
  const wanted = isHandoff ? result.excerpts.toSorted(newestMessageFirst) : result.excerpts;
  for (const excerpt of wanted) {
    const fits = (text: string) =>
      byteLength({ ...fitted, excerpts: [...fitted.excerpts, { ...excerpt, text }] }) <= limit;
    if (fits(excerpt.text)) {
      fitted.excerpts.push(excerpt);
      continue;
    }
    fitted.truncated = true;
    const text = longestPrefix(excerpt.text, fits);
    if (text !== "") fitted.excerpts.push({ ...excerpt, text });
    break;
  }
  if (isHandoff) fitted.excerpts.sort((left, right) => placeOf(left) - placeOf(right));
  return fitted;
}

const newestMessageFirst = (left: SessionContextExcerpt, right: SessionContextExcerpt) =>
  isMessage(left) && isMessage(right) ? placeOf(right) - placeOf(left) : placeOf(left) - placeOf(right);
