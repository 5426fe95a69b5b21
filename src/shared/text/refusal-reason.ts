import { asArray, asRecord, asString, parseJson } from "./json-values.ts";

/**
 * The words for the person in the body of a server's refusal, from any of the usual places, and the part of the
 * request that they are about. Anything that is not JSON is answered unchanged, except a web page: its title.
 */
export function refusalReason(body: string): string {
  const told = parseJson(body);
  const record = asRecord(asArray(told)?.[0] ?? told);
  const error = asRecord(record?.error);
  const message =
    asString(error?.message) ??
    asString(record?.error) ??
    asString(record?.message) ??
    asString(record?.detail);
  const about = asString(error?.param);
  // Routers wrap the answer of the server behind them.
  const wrapped = asString(asRecord(error?.metadata)?.raw);
  if (message && wrapped) return `${message}: ${refusalReason(wrapped)}`;
  if (message) return about && !message.includes(about) ? `${message} (${about})` : message;
  const text = /<title>([^<]+)/i.exec(body)?.[1] ?? body;
  return text.trim();
}
