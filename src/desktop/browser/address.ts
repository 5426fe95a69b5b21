import { isSafeUrl } from "../../host/gateway/url-safety.ts";
import { safeLocalPreviewUrl } from "../../shared/terminal-output/local-preview-url.ts";

/** Sign-ins of companies and shared drawings have addresses of thousands of characters. */
export const MAX_ADDRESS_LENGTH = 16_384;
/** The history leaves out longer ones, and lists of tabs only have their beginning. */
export const MAX_LISTED_LENGTH = 2048;

/**
 * The normalised address if a tab may show it, which is true for https and for servers on this machine; otherwise
 * null.
 */
export function browserAddress(raw: unknown): string | null {
  if (typeof raw !== "string" || raw.length > MAX_ADDRESS_LENGTH) return null;
  const text = raw.trim();
  const address = safeLocalPreviewUrl(text) ?? text;
  const url = URL.canParse(address) ? new URL(address) : null;
  return url && isSafeUrl(url) && url.href.length <= MAX_ADDRESS_LENGTH ? url.href : null;
}
