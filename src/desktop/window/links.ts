/*
 * Decides from an address and the person's settings whether a link opens in the built-in browser,
 * in the system's, or not at all.
 */
import type { DesktopSettings } from "../../shared/settings/settings.ts";
import { safeLocalPreviewUrl } from "../../shared/terminal-output/local-preview-url.ts";
import { browserAddress } from "../browser/address.ts";

type LinkTarget = { where: "built-in" | "system"; url: string } | { where: "refused" | "nowhere" };

/** Where to open an address for which the page wanted a new window. */
export function linkTarget(
  address: string,
  settings: Pick<DesktopSettings, "webLinkDestination" | "devLinkDestination">,
): LinkTarget {
  if (!URL.canParse(address)) return { where: "nowhere" };
  const parsed = new URL(address);
  // A "mailto:" address ends here, while text that is no URL has already ended as "nowhere".
  if (parsed.protocol !== "http:" && parsed.protocol !== "https:") return { where: "refused" };
  const local = safeLocalPreviewUrl(parsed.href);
  if (local) return { where: settings.devLinkDestination, url: local };
  const opensInside = browserAddress(parsed.href) !== null;
  // An address the built-in browser doesn't take goes to the system, whatever the setting says.
  return { where: opensInside ? settings.webLinkDestination : "system", url: parsed.href };
}
