// Bundles the workbench page: one document, one classic script, one style sheet.
import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { buildConstants } from "./brand.mjs";
import { root } from "./setup.mjs";

const brand = () => JSON.parse(readFileSync(join(root, "branding/gen/brand.json"), "utf8"));

/** What esbuild needs for every script that runs in a page. */
export const pageOptions = () => ({
  absWorkingDir: root,
  bundle: true,
  platform: "browser",
  target: "chrome130",
  format: "iife",
  jsx: "automatic",
  jsxImportSource: "preact",
  define: { ...buildConstants(), "process.env.NODE_ENV": '"production"' },
  legalComments: "none",
  logLevel: "warning",
});

/** The options that write the page into `folder`, which gets its document at once. */
export function workbenchPage(folder, { minify = true } = {}) {
  writeDocument(folder);
  return {
    ...pageOptions(),
    entryPoints: [{ in: "src/page/main.tsx", out: "page" }],
    outdir: folder,
    minify,
    sourcemap: "linked",
    plugins: [brandColours],
  };
}

function writeDocument(folder) {
  const { i18n, brand: names } = brand();
  const text = readFileSync(join(root, "src/page/index.html"), "utf8")
    .replace('lang="en"', () => `lang="${escapeHtml(i18n.default)}"`)
    .replace("<title>", () => `<title>${escapeHtml(names.productName)}`);
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, "index.html"), text);
}

const escapeHtml = (text) => text.replace(/[&<>"]/g, (sign) => `&#${sign.charCodeAt(0)};`);

// tokens.css shows the default brand's colours; the record's take their place.
const brandColours = {
  name: "brand-colours",
  setup(build) {
    build.onLoad({ filter: /[\\/]tokens\.css$/ }, ({ path }) => {
      const { colors } = brand();
      const contents = readFileSync(path, "utf8").replace(
        /--brand-([a-z-]+): #[0-9a-f]+/g,
        (declaration, name) => {
          const colour = colors[name.replace(/-(.)/g, (_, letter) => letter.toUpperCase())];
          return colour ? `--brand-${name}: ${colour}` : declaration;
        },
      );
      return { contents, loader: "css" };
    });
  },
};
