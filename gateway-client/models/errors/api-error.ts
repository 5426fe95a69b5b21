/*
 * Turns an answer without a fitting typed error into one message: status, content type and body.
 */
import { type HTTPMeta, SDKError } from "./sdk-error.ts";

const LONG_BODY = 100;
const SHOWN_BODY = 10_000;

/** An answer that the operation has no typed error for, or that fits none of its answers. */
export class APIError extends SDKError {
  constructor(message: string, httpMeta: HTTPMeta) {
    super(describe(message, httpMeta), httpMeta);
    this.name = "APIError";
  }
}

function describe(message: string, { response, body }: HTTPMeta): string {
  const type = response.headers.get("content-type") || '""';
  // Only the exact type is left out: "application/json; charset=utf-8" is shown, in quotes because
  // of its space.
  const shownType =
    type === "application/json" ? "" : ` Content-Type ${type.includes(" ") ? `"${type}"` : type}`;
  // A body of 10,250 characters shows the first 10,000, then "...and 250 more chars".
  const more = body.length - SHOWN_BODY;
  const shownBody = more > 0 ? `${body.slice(0, SHOWN_BODY)}...and ${more} more chars` : body || '""';
  const gap = body.length > LONG_BODY ? "\n" : ". ";
  return `${message && `${message}: `}Status ${response.status}${shownType}${gap}Body: ${shownBody}`.trim();
}
