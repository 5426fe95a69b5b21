import { createHash } from "node:crypto";
import { createReadStream } from "node:fs";
import { lstat } from "node:fs/promises";
import { pipeline } from "node:stream/promises";

/** What git stores in place of a file whose content its extension for large files keeps elsewhere. "" for a link. */
export async function largeFilePointer(file: string): Promise<string> {
  const entry = await lstat(file);
  if (!entry.isFile()) return "";
  const digest = createHash("sha256");
  await pipeline(createReadStream(file), digest);
  return `version https://git-lfs.github.com/spec/v1\noid sha256:${digest.digest("hex")}\nsize ${entry.size}\n`;
}
