// Bundles every program of the workbench into dist/. Does nothing when no source is newer than the last build.
import { createHash } from "node:crypto";
import {
  chmodSync,
  copyFileSync,
  cpSync,
  existsSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from "node:fs";
import { dirname, join } from "node:path";
import { pathToFileURL } from "node:url";
import { buildConstants } from "./brand.mjs";
import { buildDocumentViewer } from "./document-viewer.mjs";
import { pageOptions, workbenchPage } from "./page-build.mjs";
import { root, setUp } from "./setup.mjs";

const SOURCE_FOLDERS = ["src", "stand-ins", "gateway-client", "branding"];
const KEPT_MS = 30 * 24 * 60 * 60 * 1000;
const SOURCE_FILES = [
  "scripts/build.mjs",
  "scripts/document-viewer.mjs",
  "scripts/page-build.mjs",
  "package-lock.json",
];

/** @type {{from: string, to: string, surrounding: "node" | "page", executable?: boolean, format?: "esm" | "cjs", travels?: boolean, inParts?: boolean}[]} */
const PROGRAMS = [
  // Modules that are imported later become separate files.
  { from: "src/desktop/main.ts", to: "dist/desktop/main.js", surrounding: "node", inParts: true },
  // Goes to other machines as it is: one file, the same each time, and as small as it can be. As a classic module it
  // loads no part of the interpreter before that is used.
  {
    from: "src/remote-runtime/main.ts",
    to: "dist/desktop/remote/server.cjs",
    surrounding: "node",
    format: "cjs",
    travels: true,
  },
  { from: "src/page-bridge/page-bridge.ts", to: "dist/desktop/page-bridge.js", surrounding: "page" },
  {
    from: "stand-ins/harness/main.ts",
    to: "dist/stand-ins/omp",
    surrounding: "node",
    executable: true,
    format: "cjs",
  },
  { from: "stand-ins/gateway/main.ts", to: "dist/stand-ins/gateway.js", surrounding: "node" },
];

/**
 * An executable has no extension, so the folder it lies in decides whether Node.js gives it a `require`.
 * It brings its own and runs anywhere.
 */
const STANDALONE = `#!/usr/bin/env node
var require = process.getBuiltinModule("node:module").createRequire(process.execPath);`;

/** Some packages still ask for modules the old way. */
const WITH_REQUIRE = `import { createRequire as __createRequire } from "node:module";
const require = __createRequire(import.meta.url);`;

export async function build({ force = false } = {}) {
  const stamp = join(root, "dist/.built");
  const digest = sourceDigest();
  if (!force && existsSync(stamp) && readFileSync(stamp, "utf8") === digest) return false;
  const esbuild = await import("esbuild");
  await Promise.all([
    esbuild.build(workbenchPage(join(root, "dist/page"))),
    buildDocumentViewer(esbuild),
    ...PROGRAMS.filter((program) => existsSync(join(root, program.from))).map((program) =>
      bundle(esbuild, program),
    ),
  ]);
  // Its process would stay as long as the workbench that starts after this build.
  await esbuild.stop();
  copyFileSync(join(root, "branding/icon.png"), join(root, "dist/icon.png"));
  cpSync(join(root, "src/desktop/skill-catalogue/shipped"), join(root, "dist/skills"), { recursive: true });
  for (const folder of ["dist/desktop/parts", "dist/document-viewer"]) removeOld(join(root, folder));
  writeFileSync(stamp, digest);
  return true;
}

/**
 * Removes parts of earlier builds, which have other names. A workbench that runs from this checkout still loads its
 * own when it first needs them, so they stay for a month.
 */
function removeOld(folder) {
  for (const name of readdirSync(folder, { recursive: true })) {
    const file = join(folder, name);
    const { mtimeMs } = statSync(file, { throwIfNoEntry: false }) ?? {};
    if (mtimeMs < Date.now() - KEPT_MS && !statSync(file).isDirectory()) rmSync(file, { force: true });
  }
}

async function bundle(esbuild, { from, to, surrounding, executable, format, travels, inParts }) {
  const forNode = surrounding === "node";
  await esbuild.build({
    absWorkingDir: root,
    entryPoints: [from],
    ...(inParts
      ? { outdir: dirname(to), splitting: true, chunkNames: "parts/[name]-[hash]" }
      : { outfile: to }),
    bundle: true,
    logLevel: "warning",
    define: buildConstants(),
    sourcemap: executable || travels ? false : "linked",
    minify: travels === true,
    legalComments: "none",
    jsx: "automatic",
    jsxImportSource: "preact",
    ...(forNode
      ? {
          platform: "node",
          target: "node20",
          format: format ?? "esm",
          // They load parts of themselves by names that only exist at run time.
          external: ["@lydell/node-pty", "trash"],
          ...(executable && { banner: { js: STANDALONE } }),
          ...(!format && { banner: { js: WITH_REQUIRE } }),
        }
      : { ...pageOptions(), minify: true }),
  });
  if (executable) chmodSync(join(root, to), 0o755);
}

function sourceDigest() {
  const digest = createHash("sha256").update(JSON.stringify(buildConstants()));
  const add = (path) => {
    const { size, mtimeMs } = statSync(`${root}${path}`);
    digest.update(`${path} ${size} ${mtimeMs}\n`);
  };
  const visit = (folder) => {
    for (const entry of readdirSync(`${root}${folder}`, { withFileTypes: true })) {
      const path = `${folder}/${entry.name}`;
      if (entry.isDirectory()) entry.name === "node_modules" || visit(path);
      else if (!path.endsWith(".test.ts")) add(path);
    }
  };
  SOURCE_FOLDERS.forEach(visit);
  SOURCE_FILES.forEach(add);
  return digest.digest("hex");
}

if (process.argv[1] && import.meta.url === pathToFileURL(process.argv[1]).href) {
  await setUp();
  await build({ force: process.argv.includes("--force") });
}
