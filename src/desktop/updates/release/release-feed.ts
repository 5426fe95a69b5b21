/*
 * Fetches the manifest for a brand and profile, collects it in memory within a size limit and
 * leaves its judgement to `readManifest`. Network errors, bad JSON and a manifest that breaks the
 * rules all reject; null means only that there is nothing newer.
 */
import { ensure } from "../ensure.ts";
import { feedUrl, type ReleaseBrand } from "./release-address.ts";
import { type AvailableRelease, readManifest, type Target } from "./release-manifest.ts";
import { type Fetch, readRelease } from "./release-request.ts";

const MAX_MANIFEST_BYTES = 1_048_576;
const LIMIT_MS = 15_000;

interface FeedOptions extends Target {
  brand: ReleaseBrand;
  currentVersion: string;
  signal?: AbortSignal;
  fetch?: Fetch;
}

/** The newest release for this machine; null when the running version is as new. */
export function fetchAvailableRelease(options: FeedOptions): Promise<AvailableRelease | null> {
  return readRelease(
    feedUrl(options.brand),
    "application/json",
    { signal: options.signal, totalMs: LIMIT_MS },
    async (pieces, length) => {
      // A declared length becomes the limit itself, so a body that runs past it is stopped at that
      // piece.
      const most = length ?? MAX_MANIFEST_BYTES;
      ensure(most <= MAX_MANIFEST_BYTES, "Release manifest exceeds the size limit");
      const read: Buffer[] = [];
      let size = 0;
      for await (const piece of pieces) {
        size += piece.length;
        ensure(size <= most, "Release manifest exceeds its size limit");
        read.push(piece);
      }
      // Catches a body that ended early, before the parser sees half a document.
      ensure(length === undefined || size === length, "Incomplete release manifest");
      return readManifest(JSON.parse(Buffer.concat(read).toString("utf8")), options);
    },
    options.fetch,
  );
}
