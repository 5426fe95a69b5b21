import type { UiLanguage } from "../language/ui-language.ts";

/** Everything that names the product, its maker, its folders and its addresses; fixed when the program is built. */
export interface BrandRecord {
  profile: string;
  theme: string;
  brand: {
    id: string;
    productName: string;
    shortName: string;
    accountName: string;
    company: string;
    copyright: string;
    desktop: { appId: string };
    vscode: { publisher: string };
  };
  gateway: { url: string; authorizationUrl: string; clientId: string };
  analytics: { serverURL: string; captureKey: string };
  releases: { baseUrl: string };
  i18n: { languages: string[]; default: string };
  colors: Record<string, string>;
  copy: Partial<Record<BrandCopyKey, Partial<Record<UiLanguage, string>> | null>>;
  stateDirName: string;
  binaryName: string;
  harnessBinaryName: string;
  artifactSlug: string;
  productFileName: string;
  envPrefix: string;
}

type BrandCopyKey = "tagline" | "chatEmptySubtitle" | "assistantIdentity";

/** What a build puts in place of the generated file. */
declare const __BRAND__: BrandRecord | undefined;

const GENERATOR_HINT = "Run the brand generator from the repository root: node branding/generate";

let cached: BrandRecord | undefined;

export function brand(): BrandRecord {
  cached ??= typeof __BRAND__ === "undefined" ? readGeneratedBrand() : __BRAND__;
  return cached;
}

export const productName = () => brand().brand.productName;
export const shortName = () => brand().brand.shortName;
export const brandId = () => brand().brand.id;
export const stateDirName = () => brand().stateDirName;
export const binaryName = () => brand().binaryName;
export const harnessBinaryName = () => brand().harnessBinaryName;

/** The brand's own wording of a text, or null for the built-in one. */
export function brandCopy(key: BrandCopyKey, language: UiLanguage): string | null {
  return brand().copy[key]?.[language] ?? null;
}

interface FileSystem {
  readFileSync(file: string, encoding: "utf8"): string;
}
interface Paths {
  join(...parts: string[]): string;
  dirname(path: string): string;
}

/** Reads `branding/gen/brand.json` at or above the working folder, for programs that run from the sources. */
function readGeneratedBrand(): BrandRecord {
  // `process` is missing in pages, and bundlers must not find an import of Node's modules here.
  const { process } = globalThis as {
    process?: { cwd?(): string; getBuiltinModule?(name: string): unknown };
  };
  const files = process?.getBuiltinModule?.("node:fs") as FileSystem | undefined;
  const paths = process?.getBuiltinModule?.("node:path") as Paths | undefined;
  const notFound = () => new Error(`Could not load branding/gen/brand.json. ${GENERATOR_HINT}`);
  if (!process?.cwd || !files || !paths) throw notFound();

  for (let folder = process.cwd(); ; folder = paths.dirname(folder)) {
    const file = paths.join(folder, "branding", "gen", "brand.json");
    const text = readIfPresent(files, file);
    if (text !== undefined) return parseBrand(text, file);
    if (paths.dirname(folder) === folder) throw notFound();
  }
}

function readIfPresent(files: FileSystem, file: string): string | undefined {
  try {
    return files.readFileSync(file, "utf8");
  } catch (error) {
    if ((error as { code?: string }).code === "ENOENT") return undefined;
    throw new Error(`Could not read ${file}: ${detailOf(error)}`);
  }
}

function parseBrand(text: string, file: string): BrandRecord {
  try {
    return JSON.parse(text) as BrandRecord;
  } catch (error) {
    throw new Error(`${file} is not valid JSON: ${detailOf(error)}`);
  }
}

const detailOf = (error: unknown) => (error instanceof Error ? error.message : String(error));
