import type { Browser, Page } from "playwright-core";

/** How long a test waits for one thing on a page. */
export const PAGE_LIMIT_MS: number;
/** What `npm run build` makes, which runs before the tests. */
export const BUILT_PAGE: string;
export function buildPage(folder: string): Promise<void>;
export function startBrowser(options?: { headless?: boolean }): Promise<Browser>;
/** `recording` names the area's folder and what its recording.ts exports, as in "code/running". */
export function openPage(
  browser: Browser,
  folder: string,
  recording: string,
  view?: { width?: number; height?: number; dark?: boolean; language?: "pt-BR" | "en" },
): Promise<Page>;
