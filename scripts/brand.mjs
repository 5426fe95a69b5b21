import { readFileSync } from "node:fs";
import { fileURLToPath } from "node:url";

const readJson = (path) => JSON.parse(readFileSync(fileURLToPath(new URL(path, import.meta.url)), "utf8"));

/**
 * The constants that every bundle and test gets: the generated brand record, the version, and the plain-HTTP origins
 * that this build allows.
 */
export function buildConstants() {
  return {
    __BRAND__: JSON.stringify(readJson("../branding/gen/brand.json")),
    __VORQ_HTTP_ALLOWED_ORIGINS__: JSON.stringify(process.env.VORQ_HTTP_ALLOWED_ORIGINS ?? ""),
    __VERSION__: JSON.stringify(readJson("../package.json").version),
  };
}
