/*
 * Builds a self-extracting shell script for tests: a short head, a marker line and a tar archive
 * behind it. The built files are first copied to a temporary folder, where version and release
 * address are replaced, so `dist` itself stays as it is. It needs a finished build and the
 * project's root as the current folder.
 */
import { execFileSync } from "node:child_process";
import {
  appendFileSync,
  cpSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join, resolve } from "node:path";

interface Packing {
  version: string;
  /** The address where it looks for newer releases. */
  releases: string;
}

/** The built workbench as one file that unpacks itself and runs, as packages for Linux do. It notes its process id. */
export function packApplication(file: string, { version, releases }: Packing): void {
  const folder = mkdtempSync(join(tmpdir(), "pack-"));
  const copy = (name: string) =>
    cpSync(resolve("dist", name), join(folder, name), {
      recursive: true,
      filter: (path) => !path.endsWith(".map"),
    });
  for (const name of ["desktop", "page", "skills", "icon.png"]) copy(name);
  // Packed as a link, so the result runs only where this checkout exists.
  symlinkSync(resolve("node_modules"), join(folder, "node_modules"));
  // The version and address that the build contains are the texts to search for in the copied
  // programs.
  const { version: built } = JSON.parse(readFileSync("package.json", "utf8"));
  const { releases: known } = JSON.parse(readFileSync("branding/gen/brand.json", "utf8"));
  const programs = readdirSync(join(folder, "desktop"), { recursive: true, encoding: "utf8" });
  for (const name of programs.filter((path) => path.endsWith(".js"))) {
    const program = join(folder, "desktop", name);
    const text = readFileSync(program, "utf8")
      .replaceAll(`"${built}"`, `"${version}"`)
      .replaceAll(known.baseUrl, releases);
    writeFileSync(program, text);
  }
  // The head finds the first marker line with `awk` and feeds all that follows to `tar`. `exec`
  // keeps the process id, so the number in the `.pid` file is that of the running application.
  writeFileSync(
    file,
    `#!/bin/sh
APPIMAGE=$(readlink -f "$0"); APPDIR=$(mktemp -d); ARGV0=$0; VORQ_PACKAGED=1
export APPIMAGE APPDIR ARGV0 VORQ_PACKAGED
start=$(awk '/^__FILES__$/ { print NR + 1; exit }' "$0")
tail -n +"$start" "$0" | tar xf - -C "$APPDIR"
echo $$ > "$APPIMAGE.pid"
exec "${process.execPath}" "$APPDIR/desktop/main.js"
__FILES__
`,
    { mode: 0o755 },
  );
  // The archive passes through memory, so the buffer is raised to 256 MiB.
  appendFileSync(file, execFileSync("tar", ["cf", "-", "-C", folder, "."], { maxBuffer: 2 ** 28 }));
  rmSync(folder, { recursive: true });
}
