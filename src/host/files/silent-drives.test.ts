import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, expect, test, vi } from "vitest";
import { onAnsweringDrives } from "./silent-drives.ts";
import { temporaryFolder } from "./temporary-folder.fixture.ts";

afterEach(() => {
  vi.restoreAllMocks();
  vi.unstubAllEnvs();
});

test("a network drive that stands still is left out, and nobody waits for it", async () => {
  const folder = temporaryFolder();
  writeFileSync(join(folder, "ls"), '#!/bin/sh\ncase "$2" in */nas) exec sleep 60;; *) exit 1;; esac\n', {
    mode: 0o755,
  });
  vi.stubEnv("PATH", `${folder}:${process.env.PATH}`);
  vi.spyOn(process, "platform", "get").mockReturnValue("darwin");
  const folders = ["/Volumes/nas/loja", "/Volumes/gone/loja", "/Volumes/nas", folder];
  expect(await onAnsweringDrives(folders, 1500)).toEqual(["/Volumes/gone/loja", folder]);
});
