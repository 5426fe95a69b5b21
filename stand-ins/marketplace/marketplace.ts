import { execFileSync } from "node:child_process";
import { cpSync, mkdirSync } from "node:fs";
import { join, resolve } from "node:path";

const FILES = resolve("stand-ins/marketplace/files");

/** Creates the practice marketplace, a repository with one plugin, in a new folder. */
export function makeMarketplace(folder: string): void {
  mkdirSync(folder, { recursive: true });
  cpSync(FILES, folder, { recursive: true });
  git(folder, "init", "--quiet", "--initial-branch=main");
  publishMarketplace(folder);
}

/** Publishes the present files, which everyone gets with their next update. */
export function publishMarketplace(folder: string): void {
  git(folder, "add", "--all");
  git(
    folder,
    "-c",
    "user.name=Workshop",
    "-c",
    "user.email=workshop@example.test",
    "commit",
    "--quiet",
    "-m",
    "Published",
  );
}

export const pluginFile = (folder: string, path: string) => join(folder, "release-care", path);

function git(folder: string, ...args: string[]): void {
  execFileSync("git", args, { cwd: folder, stdio: ["ignore", "ignore", "inherit"] });
}
