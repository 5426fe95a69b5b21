// Bundles the page that draws documents, with the workers, fonts and tables that its libraries load when they need them.
import { cpSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join, relative } from "node:path";
import { pageOptions } from "./page-build.mjs";
import { root } from "./setup.mjs";

const FOLDER = "dist/document-viewer";
const PDF = "node_modules/pdfjs-dist";

export async function buildDocumentViewer(esbuild) {
  mkdirSync(join(root, FOLDER, "assets"), { recursive: true });
  const options = {
    ...pageOptions(),
    format: "esm",
    outdir: FOLDER,
    minify: true,
    // Two of the libraries expect `global`, which no browser has.
    define: { ...pageOptions().define, global: "globalThis" },
  };
  const copy = (from, to) => cpSync(join(root, from), join(root, FOLDER, to), { recursive: true });
  copy(`${PDF}/build/pdf.worker.min.mjs`, "pdf.worker.mjs");
  for (const name of ["cmaps", "standard_fonts", "wasm", "iccs"]) copy(`${PDF}/${name}`, `assets/${name}`);
  copy("node_modules/@ironcalc/wasm/wasm_bg.wasm", "assets/ironcalc.wasm");
  const [{ metafile }] = await Promise.all([
    esbuild.build({
      ...options,
      metafile: true,
      entryPoints: ["src/document-viewer/viewer.ts"],
      splitting: true,
      chunkNames: "assets/[name]-[hash]",
    }),
    esbuild.build({ ...options, entryPoints: ["src/document-viewer/tables/xlsx-worker.ts"] }),
  ]);
  writeDocument(metafile.outputs);
}

/** Most documents are PDFs: what draws them loads together with the page. */
function writeDocument(outputs) {
  const [[view, { imports }]] = Object.entries(outputs).filter(([, { entryPoint }]) =>
    entryPoint?.endsWith("/pdf-view.ts"),
  );
  const links = [
    view,
    ...imports.filter(({ kind }) => kind === "import-statement").map(({ path }) => path),
  ].map((path) => `<link rel="modulepreload" href="./${relative(FOLDER, path)}" crossorigin="anonymous">`);
  const text = readFileSync(join(root, "src/document-viewer/index.html"), "utf8");
  writeFileSync(
    join(root, FOLDER, "index.html"),
    text.replace("</head>", () => `${links.join("")}</head>`),
  );
}
