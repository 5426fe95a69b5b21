import { brand } from "../brand/brand-record.ts";
import { isUiLanguage, type UiLanguage } from "../language/ui-language.ts";

/** Shown instead of a connector's stored secret. If it is still there after an edit, the secret is kept. */
export const MCP_SECRET_PLACEHOLDER = "••••••••";

// Functions, since the defaults depend on the brand, which is only read when it is needed.

export const defaultBaseUrl = () => brand().gateway.url;

export function defaultLanguage(): UiLanguage {
  const language = brand().i18n.default;
  if (!isUiLanguage(language)) throw new Error(`Unsupported brand.i18n.default language: ${language}`);
  return language;
}
