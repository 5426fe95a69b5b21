import { lstatSync, statSync } from "node:fs";

/**
 * Whether another user has put this above the folder, as anybody can in "/tmp", to speak to the agents that work below.
 * Git accepts no such repository either.
 */
export function isByOthers(path: string, folder: string): boolean {
  const trusted = [0, process.getuid?.(), statSync(folder, { throwIfNoEntry: false })?.uid];
  return !trusted.includes(lstatSync(path).uid);
}
