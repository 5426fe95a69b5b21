import { readFileSync } from "node:fs";
import { HARNESS_VERSION, REMOTE_NODE_VERSION } from "../../../host/remote/protocol/versions.ts";
import { asRecord, asString } from "../../../shared/text/json-values.ts";
import type { RemoteEnvironment } from "../connection/remote-backend.ts";

/** One file that a host downloads, and what it must be. */
export interface PinnedFile {
  url: string;
  sha256: string;
}

export interface RuntimePins {
  harness: PinnedFile;
  /** Its name is that of the folder inside. */
  interpreter: PinnedFile & { archive: string };
}

/**
 * What a build installs on this kind of host. The addresses and digests are those of published files, which each build
 * names in a file beside its program: `{ harness: { site, digests }, interpreter: { site, digests } }`, digests by
 * "linux-x64" and its like.
 */
export function runtimePins(file: string, { platform, arch }: RemoteEnvironment): RuntimePins {
  const key = `${platform}-${arch}`;
  const published = readPublished(file);
  const pin = (name: "harness" | "interpreter", path: string): PinnedFile => {
    const place = asRecord(published?.[name]);
    const site = asString(place?.site);
    const sha256 = asString(asRecord(place?.digests)?.[key]);
    if (!site || !sha256 || !/^[0-9a-f]{64}$/.test(sha256)) {
      throw new Error(`No pinned runtime exists for ${key}`);
    }
    return { url: site + path, sha256 };
  };
  const archive = `node-v${REMOTE_NODE_VERSION}-${key}`;
  return {
    harness: pin("harness", `/releases/download/v${HARNESS_VERSION}/omp-${key}`),
    interpreter: { ...pin("interpreter", `/dist/v${REMOTE_NODE_VERSION}/${archive}.tar.gz`), archive },
  };
}

function readPublished(file: string) {
  try {
    return asRecord(JSON.parse(readFileSync(file, "utf8")));
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === "ENOENT") return null;
    throw error;
  }
}
