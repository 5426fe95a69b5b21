import { readFileSync } from "node:fs";
import { fileURLToPath } from "node:url";

/** The generated brand record as the build constant that every bundle and test gets. */
export function brandConstant() {
  const file = fileURLToPath(new URL("../branding/gen/brand.json", import.meta.url));
  return { __BRAND__: JSON.stringify(JSON.parse(readFileSync(file, "utf8"))) };
}
