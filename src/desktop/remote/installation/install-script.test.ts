/*
 * Runs the generated install script in a real shell on this machine and checks what it leaves on
 * disk. Before each test a fresh folder gets a fake curl, the published files and a specification
 * whose digests match them. Each test then changes the specification or the folder, installs, and
 * looks at the exit status, the error output and the names beside the release.
 */
import { execFileSync, spawnSync } from "node:child_process";
import { createHash } from "node:crypto";
import {
  chmodSync,
  existsSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { join } from "node:path";
import { beforeEach, expect, test } from "vitest";
import { temporaryFolder } from "../../../host/files/temporary-folder.fixture.ts";
import { type InstallSpecification, remoteInstallScript } from "./install-script.ts";

const RUNTIME = "the program";
const sha256 = (content: string | Buffer) => createHash("sha256").update(content).digest("hex");

let folder: string;
let specification: InstallSpecification;
beforeEach(() => {
  folder = temporaryFolder();
  for (const name of ["bin", "sites"]) mkdirSync(join(folder, name));
  const program = (name: string, text: string) => {
    writeFileSync(join(folder, name), `#!/bin/sh\n${text}\n`);
    chmodSync(join(folder, name), 0o755);
  };
  // The loop shifts until one argument is left, which is the address, and keeps the value after
  // --output on the way. The last part of the address names the file to copy from "sites", so
  // deleting that file makes the download fail.
  program(
    "bin/curl",
    'while [ $# -gt 1 ]; do [ "$1" != --output ] || to=$2; shift; done; cp "$(dirname "$0")/../sites/$(basename "$1")" "$to"',
  );
  program("sites/omp", "echo omp");
  const archive = "node-v24";
  mkdirSync(join(folder, archive, "bin"), { recursive: true });
  // Stands for an interpreter of the right version.
  program(`${archive}/bin/node`, "exit 0");
  execFileSync("tar", ["-czf", join(folder, "sites/node.tar.gz"), "-C", folder, archive]);
  const published = (name: string) => ({
    url: `https://site.test/${name}`,
    sha256: sha256(readFileSync(join(folder, "sites", name))),
  });
  specification = {
    directory: join(folder, "it's here/releases/one"),
    runtimeHash: sha256(RUNTIME),
    harness: published("omp"),
    interpreter: { ...published("node.tar.gz"), archive },
    externalNode: null,
    nonce: "first",
  };
});

const install = (changes: Partial<InstallSpecification> = {}, shell = "sh") => {
  const { status, stderr } = spawnSync(shell, ["-c", remoteInstallScript({ ...specification, ...changes })], {
    input: RUNTIME,
    encoding: "utf8",
    env: { HOME: folder, PATH: `${join(folder, "bin")}:/usr/bin:/bin` },
  });
  return { status, stderr };
};
/**
 * Lists the folder around the release, where a forgotten lock, marker or staging folder would show
 * up too.
 */
const left = () => readdirSync(join(specification.directory, ".."));

test.each(["sh", "bash"])("%s installs a release once, and again what was changed in it", (shell) => {
  expect(install({}, shell)).toEqual({ status: 0, stderr: "" });
  const { directory } = specification;
  // The archive stays beside the unpacked interpreter because the check of a release compares the
  // two.
  expect(readdirSync(directory).sort()).toEqual(["node", "node.tar.gz", "omp", "server.cjs"]);
  expect(lstatSync(join(directory, "omp")).mode & 0o777).toBe(0o700);

  // With the harness no longer published a download would fail, so status 0 shows that the whole
  // release was recognised and nothing was fetched.
  rmSync(join(folder, "sites/omp"));
  expect(install({ nonce: "second" }, shell)).toEqual({ status: 0, stderr: "" });
  writeFileSync(join(folder, "sites/omp"), readFileSync(join(directory, "omp")));
  rmSync(join(directory, "omp"));
  symlinkSync("/bin/true", join(directory, "omp"));
  // A symbolic link is refused whatever it points to, so the release is built again and the
  // damaged one is kept under the nonce of this run.
  expect(install({ nonce: "third" }, shell).status).toBe(0);
  expect(left()).toEqual(["one", "one.previous-third"]);
});

test("a host with an interpreter of its own gets none", () => {
  // This program exits with 0 whatever its arguments are, so it passes the version check too.
  expect(install({ externalNode: "/bin/true" }).status).toBe(0);
  expect(existsSync(join(specification.directory, "node"))).toBe(false);
});

test.each<[string, () => Partial<InstallSpecification>]>([
  ["Runtime upload checksum mismatch", () => ({ runtimeHash: sha256("other") })],
  [
    "Harness download checksum mismatch",
    () => ({ harness: { ...specification.harness, sha256: sha256("") } }),
  ],
  [
    "Node download checksum mismatch",
    () => ({ interpreter: { ...specification.interpreter, sha256: sha256("") } }),
  ],
])("%s leaves nothing behind", (reason, changes) => {
  // Each case fails one step later than the one before, and the exit trap has to remove the
  // staging folder, the marker and the lock every time.
  expect(install(changes())).toEqual({ status: 1, stderr: `${reason}\n` });
  expect(left()).toEqual([]);
});

test("what a dead installation has left is cleared away", () => {
  const { directory } = specification;
  mkdirSync(`${directory}.lock`, { recursive: true });
  mkdirSync(`${directory}.staging-dead`);
  writeFileSync(`${directory}.staging-dead.pid`, "1");
  // The process lives, but is another one now.
  writeFileSync(`${directory}.lock/owner-dead`, String(process.pid));
  // The first attempt finds the lock taken and clears it, the second gets it a second later.
  expect(install().status).toBe(0);
  expect(left()).toEqual(["one"]);
});
