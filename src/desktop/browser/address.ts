import { safeHttpUrl } from "../../host/gateway/url-safety.ts";
import { safeLocalPreviewUrl } from "../../shared/terminal-output/local-preview-url.ts";

export const MAX_ADDRESS_LENGTH = 2048;

/** The address in its normal form when a tab may show it: secure ones, and servers of this machine. */
export function browserAddress(raw: unknown): string | null {
  if (typeof raw !== "string") return null;
  const text = raw.trim();
  const url = safeHttpUrl(safeLocalPreviewUrl(text) ?? text);
  return url && url.href.length <= MAX_ADDRESS_LENGTH ? url.href : null;
}
