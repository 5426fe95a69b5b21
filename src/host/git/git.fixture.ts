import { execFileSync } from "node:child_process";
import { createHash } from "node:crypto";
import { appendFileSync, existsSync, lstatSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { deflateSync } from "node:zlib";
import { vi } from "vitest";
import { temporaryFolder } from "../files/temporary-folder.fixture.ts";

/** Creates a repository with these files in one commit. */
export function temporaryRepository(files: Record<string, string> = {}): string {
  const root = join(temporaryFolder(), "app");
  initRepository(root);
  appendFileSync(join(root, ".git/config"), "[user]\n\tname = Ana\n\temail = ana@example.test\n");
  writeFiles(root, files);
  const names = Object.keys(files);
  // Only git knows which files it ignores, and how it converts them.
  if (names.some((name) => /\.git(?:attributes|ignore)$/.test(name))) commitAll(root, "first");
  else if (names.length > 0) commitFirst(root, names);
  return root;
}

/** Makes what `git add` and `git commit` make in a new repository. */
function commitFirst(root: string, names: readonly string[]): void {
  const store = (kind: string, content: Buffer): Buffer => {
    const object = Buffer.concat([Buffer.from(`${kind} ${content.length}\0`), content]);
    const id = createHash("sha1").update(object).digest();
    const file = join(root, ".git/objects", id.toString("hex", 0, 1), id.toString("hex", 1));
    mkdirSync(dirname(file), { recursive: true });
    if (!existsSync(file)) writeFileSync(file, deflateSync(object), { mode: 0o444 });
    return id;
  };
  const inOrder = (some: Iterable<string>) =>
    [...some].sort((a, b) => Buffer.compare(Buffer.from(a), Buffer.from(b)));
  const ids = new Map(inOrder(names).map((name) => [name, store("blob", readFileSync(join(root, name)))]));

  const entries = [...ids].map(([name, id]) => {
    const file = lstatSync(join(root, name), { bigint: true });
    const times = [file.ctimeNs, file.mtimeNs].flatMap((time) => [
      time / 1_000_000_000n,
      time % 1_000_000_000n,
    ]);
    const numbers = [...times, file.dev, file.ino, 0o100644n, file.uid, file.gid, file.size];
    const facts = Buffer.alloc(4 * numbers.length);
    for (const [place, number] of numbers.entries())
      facts.writeUInt32BE(Number(number & 0xffffffffn), 4 * place);
    const length = Buffer.byteLength(name);
    const entry = Buffer.concat([facts, id, Buffer.from([length >> 8, length & 0xff]), Buffer.from(name)]);
    return Buffer.concat([entry, Buffer.alloc(8 - (entry.length % 8))]);
  });
  const index = Buffer.concat([Buffer.from("DIRC\0\0\0\x02\0\0\0\0"), ...entries]);
  index.writeUInt32BE(entries.length, 8);
  writeFileSync(join(root, ".git/index"), Buffer.concat([index, createHash("sha1").update(index).digest()]));

  const treeOf = (folder: string): Buffer => {
    const below = names.filter((name) => name.startsWith(folder)).map((name) => name.slice(folder.length));
    const parts = inOrder(new Set(below.map((name) => name.replace(/\/.*/s, "/")))).map((name) => {
      const id = ids.get(folder + name) ?? treeOf(folder + name);
      return Buffer.concat([
        Buffer.from(`${name.endsWith("/") ? "40000" : "100644"} ${name.replace("/", "")}\0`),
        id,
      ]);
    });
    return store("tree", Buffer.concat(parts));
  };
  const by = `Ana <ana@example.test> ${Math.floor(Date.now() / 1000)} +0000`;
  const text = `tree ${treeOf("").toString("hex")}\nauthor ${by}\ncommitter ${by}\n\nfirst\n`;
  const commit = store("commit", Buffer.from(text)).toString("hex");
  writeFiles(root, { ".git/refs/heads/main": `${commit}\n` });
}

/** Makes what `git init` makes. Git isn't started for it: tests need hundreds of repositories. */
export function initRepository(root: string): void {
  for (const part of ["hooks", "info", "objects", "refs"]) {
    mkdirSync(join(root, ".git", part), { recursive: true });
  }
  writeFileSync(join(root, ".git/HEAD"), "ref: refs/heads/main\n");
  const settings = [
    "repositoryformatversion = 0",
    "filemode = true",
    "bare = false",
    "logallrefupdates = true",
  ];
  writeFileSync(join(root, ".git/config"), `[core]\n${settings.map((line) => `\t${line}\n`).join("")}`);
}

export function writeFiles(root: string, files: Record<string, string>): void {
  for (const [path, text] of Object.entries(files)) {
    mkdirSync(dirname(join(root, path)), { recursive: true });
    writeFileSync(join(root, path), text);
  }
}

export function commitAll(root: string, message: string): void {
  git(root, "add", "--all");
  git(root, "commit", "--quiet", "--message", message);
}

export function git(root: string, ...args: string[]): string {
  return execFileSync("git", args, { cwd: root, encoding: "utf8", stdio: ["ignore", "pipe", "pipe"] }).trim();
}

/**
 * From now on, time limits of this length run out when the answered function is called and finds something ready: so no
 * machine is too slow for what comes before.
 */
export function limitThatRunsOut(limitMs: number): (isReady: () => boolean) => Promise<void> {
  const timers = vi.spyOn(globalThis, "setTimeout");
  return async (isReady) => {
    await vi.waitUntil(isReady);
    for (const [end, after] of timers.mock.calls) if (after === limitMs) end();
    timers.mockRestore();
  };
}
