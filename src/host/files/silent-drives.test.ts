/*
 * Simulates a hanging network drive with a fake `df` and macOS paths, so no real mount is needed.
 * The asynchronous check runs first and records its answers, which the synchronous calls then use.
 */
import { symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, expect, test, vi } from "vitest";
import { canonicalPath, isInsideProject } from "./path-containment.ts";
import { isSilent, onAnsweringDrives } from "./silent-drives.ts";
import { temporaryFolder } from "./temporary-folder.fixture.ts";

afterEach(() => {
  vi.restoreAllMocks();
  vi.unstubAllEnvs();
});

test("a network drive that stands still is left out, and nobody waits for it", async () => {
  const folder = temporaryFolder();
  // Hangs for "nas" alone. For others it fails at once, and even a failure counts as an answer.
  writeFileSync(join(folder, "df"), '#!/bin/sh\ncase "$1" in */nas) exec sleep 60;; *) exit 1;; esac\n', {
    mode: 0o755,
  });
  vi.stubEnv("PATH", `${folder}:${process.env.PATH}`);
  vi.spyOn(process, "platform", "get").mockReturnValue("darwin");
  const link = join(folder, "loja");
  symlinkSync("/Volumes/nas/loja", link);
  const folders = ["/Volumes/nas/loja", "/Volumes/gone/loja", "/Volumes/nas", folder, link];
  expect(await onAnsweringDrives(folders, 1500)).toEqual(["/Volumes/gone/loja", folder]);

  // Code that can't wait doesn't touch the drive either.
  expect(folders.map(isSilent)).toEqual([true, false, true, false, true]);
  // The link is kept as written, since following it would touch the drive.
  expect(canonicalPath(join(link, "a.txt"))).toBe(join(link, "a.txt"));
  expect(isInsideProject("loja/a.txt", folder)).toBe(false);
});
