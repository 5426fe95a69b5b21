import { readFileSync, statSync } from "node:fs";
import { t } from "../../../shared/language/ui-language.ts";
import { parseUntrustedJson } from "../../files/untrusted-json.ts";

type BoundedJson = { value: unknown } | { error: string };

/** A JSON file of a plugin or marketplace, or null when there is none. */
export function readBoundedJsonFile(file: string, limit: number): BoundedJson | null {
  const tooLarge = () => ({
    error: t(`Arquivo maior que ${limit} bytes.`, `File larger than ${limit} bytes.`),
  });
  try {
    if (statSync(file).size > limit) return tooLarge();
    const text = readFileSync(file, "utf8");
    // The file may have grown since its size was read.
    return Buffer.byteLength(text) > limit ? tooLarge() : { value: parseUntrustedJson(text) };
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === "ENOENT") return null;
    return { error: t("JSON inválido.", "Invalid JSON.") };
  }
}
