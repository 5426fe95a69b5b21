import { safeHttpUrl } from "../../host/gateway/url-safety.ts";
import { safeLocalPreviewUrl } from "../../shared/terminal-output/local-preview-url.ts";

export const MAX_ADDRESS_LENGTH = 2048;

/**
 * The normalised address if a tab may show it, which is true for https and for servers on this machine; otherwise
 * null.
 */
export function browserAddress(raw: unknown): string | null {
  if (typeof raw !== "string") return null;
  const text = raw.trim();
  const url = safeHttpUrl(safeLocalPreviewUrl(text) ?? text);
  return url && url.href.length <= MAX_ADDRESS_LENGTH ? url.href : null;
}
