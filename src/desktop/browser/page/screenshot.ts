import type { BrowserScreenshot } from "../../../host/tools/browser.ts";
import type { CoordinateTarget } from "../../../host/tools/browser-action.ts";
import type { Size, TabView } from "../../../shell/contract.ts";

const MAX_BASE64 = 700_000;
const MAX_SIDE = 1600;
const ATTEMPTS = 6;
const QUALITY = 80;
const LOWER_QUALITY = 70;
const SHRINK = 0.75;

/** Takes a screenshot that a model accepts: again and smaller, until its size is within the limit. */
export async function takeScreenshot(view: Pick<TabView, "capture">, page: Size): Promise<BrowserScreenshot> {
  if (!(page.width > 0 && page.height > 0)) throw new Error("Browser viewport is empty");
  let scale = Math.min(1, MAX_SIDE / Math.max(page.width, page.height));
  let quality = QUALITY;
  for (let attempt = 0; attempt < ATTEMPTS; attempt++) {
    const { jpeg, width, height } = await view.capture({ scale, quality });
    if (width === 0 || height === 0) throw new Error("Browser viewport is empty");
    const longest = Math.max(width, height);
    if (jpeg.length <= MAX_BASE64 && longest <= MAX_SIDE) {
      return {
        mimeType: "image/jpeg",
        base64: jpeg,
        ...{ width, height, cssWidth: page.width, cssHeight: page.height },
        scaleX: width / page.width,
        scaleY: height / page.height,
      };
    }
    // Screens with a high resolution have several pixels for each of the page's.
    if (longest > MAX_SIDE) scale *= MAX_SIDE / longest;
    else {
      scale *= SHRINK;
      quality = LOWER_QUALITY;
    }
  }
  throw new Error("Browser screenshot exceeds the model transport limit");
}

/** The position on the page for a pixel of the last screenshot. */
export function pagePoint(
  { x, y, screenshotWidth, screenshotHeight }: CoordinateTarget,
  screenshot: BrowserScreenshot | null,
): { x: number; y: number } {
  if (!screenshot) throw new Error("Capture a fresh screenshot before using coordinates");
  const { width, height, scaleX, scaleY } = screenshot;
  if (screenshotWidth !== width || screenshotHeight !== height) {
    throw new Error("Screenshot dimensions do not match; capture a new screenshot");
  }
  if (!(x >= 0 && x < width && y >= 0 && y < height)) {
    throw new Error("Browser coordinates are outside the screenshot");
  }
  return { x: x / scaleX, y: y / scaleY };
}
