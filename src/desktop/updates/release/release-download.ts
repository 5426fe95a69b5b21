/*
 * Downloads one release file into a folder of its own and answers its path only after size and
 * SHA-256 match the manifest. `readRelease` supplies the pieces and the time limits, and `store`
 * counts, hashes and writes them in one pass. Any failure removes the folder with the partial
 * file.
 */
import { createHash } from "node:crypto";
import { mkdir, mkdtemp, open, rm } from "node:fs/promises";
import { join } from "node:path";
import { ensure } from "../ensure.ts";
import { checkAsset, type ReleaseAsset } from "./release-manifest.ts";
import { type Fetch, readRelease } from "./release-request.ts";

const LIMIT_MS = 30 * 60_000;
const IDLE_MS = 30_000;
const REPORT_MS = 100;

interface DownloadOptions {
  /** Belongs to the caller; a failed download leaves nothing in it. */
  folder: string;
  /**
   * Gets whole percentages that never fall. 100 comes only after the file has been checked.
   */
  onProgress?(percent: number): void;
  signal?: AbortSignal;
  fetch?: Fetch;
}

/** Answers the file's path, once the file is proved to be the one that the manifest describes. */
export async function downloadRelease(asset: ReleaseAsset, options: DownloadOptions): Promise<string> {
  checkAsset(asset);
  await mkdir(options.folder, { recursive: true, mode: 0o700 });
  const folder = await mkdtemp(join(options.folder, "release-"));
  try {
    const path = join(folder, asset.name);
    const limits = { signal: options.signal, totalMs: LIMIT_MS, idleMs: IDLE_MS };
    const { url } = asset;
    await readRelease(
      url,
      "application/octet-stream",
      limits,
      (pieces, length, signal) => {
        // A server may leave the length out; `store` counts the bytes in either case.
        const isExpected = length === undefined || length === asset.size;
        ensure(isExpected, "Release download content length does not match its manifest");
        return store(pieces, path, asset, signal, options.onProgress);
      },
      options.fetch,
    );
    // Goes past the reporter, whose time limit could swallow this last call.
    options.onProgress?.(100);
    return path;
  } catch (error) {
    await rm(folder, { recursive: true, force: true });
    throw error;
  }
}

async function store(
  pieces: AsyncIterable<Buffer>,
  path: string,
  { size, sha256 }: ReleaseAsset,
  signal: AbortSignal,
  onProgress: DownloadOptions["onProgress"],
): Promise<void> {
  // "wx" fails if the file already exists, so nothing is overwritten or followed.
  const file = await open(path, "wx", 0o600);
  try {
    const digest = createHash("sha256");
    const report = progressReporter(onProgress);
    let received = 0;
    report(0);
    for await (const piece of pieces) {
      received += piece.length;
      // Checked before writing, so the file never grows beyond the declared size.
      ensure(received <= size, "Release download exceeds its declared size");
      digest.update(piece);
      await file.writeFile(piece);
      signal.throwIfAborted();
      // Held at 99 because the checksum is still to come: 500 of 1000 bytes report 50, and all
      // 1000 report 99. `checkAsset` has ruled out a size of zero.
      report(Math.min(99, Math.floor((received / size) * 100)));
    }
    ensure(received === size, "Release download is incomplete");
    ensure(digest.digest("hex") === sha256, "Release download checksum does not match its manifest");
    // Has the system write the data to the disk before the path is given out.
    await file.sync();
  } finally {
    await file.close();
  }
  // An abort during the last checks still counts.
  signal.throwIfAborted();
}

/** Reports a percentage only when it has changed, and not too often. */
function progressReporter(onProgress: DownloadOptions["onProgress"]): (percent: number) => void {
  let last = -1;
  let reportedAt = Number.NEGATIVE_INFINITY;
  return (percent) => {
    // The start values let the first report through. After a 10, an 11 that comes 40 ms later is
    // dropped, and a later piece reports the newer value.
    if (percent <= last || performance.now() - reportedAt < REPORT_MS) return;
    last = percent;
    reportedAt = performance.now();
    onProgress?.(percent);
  };
}
