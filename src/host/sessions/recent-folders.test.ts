/*
 * Checks the list of recent folders with real directories, since `listRecentDirs` leaves out those
 * that no longer exist. Store and folders lie under one temporary root.
 */
import { mkdirSync, rmSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { temporaryFolder } from "../files/temporary-folder.fixture.ts";
import { listRecentDirs, recordRecentDir } from "./recent-folders.ts";
import { saveRegistry } from "./registry-store.ts";

let root: string;
beforeEach(() => {
  root = temporaryFolder();
  vi.stubEnv("VORQ_STORE_ROOT", join(root, "store"));
});
afterEach(() => vi.unstubAllEnvs());

const folder = (name: string) => {
  mkdirSync(join(root, name), { recursive: true });
  return join(root, name);
};

test("the sessions' folders until one is recorded, then those recorded, once each", async () => {
  const [older, newer] = [folder("older"), folder("newer")];
  const session = (cwd: string, updatedAt: number) => ({ cwd, title: "t", createdAt: 0, updatedAt });
  // Sessions b and c share a folder, which is listed once, at the place of its latest use.
  saveRegistry({ a: session(older, 1), b: session(newer, 3), c: session(newer, 2) });
  expect(await listRecentDirs()).toEqual([newer, older]);

  expect(recordRecentDir("  ")).toBe(false);
  for (const name of ["x", "y", "x"]) expect(recordRecentDir(folder(name))).toBe(true);
  expect(await listRecentDirs()).toEqual([folder("x"), folder("y")]);
  rmSync(join(root, "x"), { recursive: true });
  rmSync(join(root, "y"), { recursive: true });
  // The stored list still holds both deleted folders, so the sessions' folders don't come back.
  expect(await listRecentDirs()).toEqual([]);
});

test("fifteen folders are kept and ten are listed", async () => {
  const names = Array.from({ length: 16 }, (_, index) => folder(`f${index}`));
  for (const name of names) recordRecentDir(name);
  // Of 16 folders, f0 has dropped out of the store and f15 to f6 are listed.
  expect(await listRecentDirs()).toEqual(names.slice(6).reverse());
  for (const name of names.slice(6)) rmSync(name, { recursive: true });
  // The limit of ten applies after missing folders are filtered out, so f5 to f1 move up.
  expect(await listRecentDirs()).toEqual(names.slice(1, 6).reverse());
});
