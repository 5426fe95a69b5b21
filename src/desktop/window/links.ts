import type { DesktopSettings } from "../../shared/settings/settings.ts";
import { safeLocalPreviewUrl } from "../../shared/terminal-output/local-preview-url.ts";

const MAX_BROWSER_LINK_LENGTH = 2048;

type LinkTarget = { where: "built-in" | "system"; url: string } | { where: "refused" | "nowhere" };

/** Where to open an address for which the page wanted a new window. */
export function linkTarget(
  address: string,
  settings: Pick<DesktopSettings, "webLinkDestination" | "devLinkDestination">,
): LinkTarget {
  if (!URL.canParse(address)) return { where: "nowhere" };
  const parsed = new URL(address);
  if (parsed.protocol !== "http:" && parsed.protocol !== "https:") return { where: "refused" };
  const local = safeLocalPreviewUrl(parsed.href);
  if (local) return { where: settings.devLinkDestination, url: local };
  const fitsInside =
    parsed.protocol === "https:" &&
    !parsed.username &&
    !parsed.password &&
    parsed.href.length <= MAX_BROWSER_LINK_LENGTH;
  return { where: fitsInside ? settings.webLinkDestination : "system", url: parsed.href };
}
