import { readFileSync } from "node:fs";
import { fileURLToPath } from "node:url";

const readJson = (path) => JSON.parse(readFileSync(fileURLToPath(new URL(path, import.meta.url)), "utf8"));

/** The constants that every bundle and test gets: the generated brand record and the version. */
export function buildConstants() {
  return {
    __BRAND__: JSON.stringify(readJson("../branding/gen/brand.json")),
    __VERSION__: JSON.stringify(readJson("../package.json").version),
  };
}
