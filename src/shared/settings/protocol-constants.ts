import { brand } from "../brand/brand-record.ts";
import { isUiLanguage, type UiLanguage } from "../language/ui-language.ts";
import type { HostSettings } from "./settings.ts";

/** Shown in place of a stored secret of a connector; an edited entry that still holds it keeps the secret. */
export const MCP_SECRET_PLACEHOLDER = "••••••••";

// The defaults depend on the brand, which is looked up at first use: hence functions.

export const defaultBaseUrl = () => brand().gateway.url;

export function defaultLanguage(): UiLanguage {
  const language = brand().i18n.default;
  if (!isUiLanguage(language)) throw new Error(`Unsupported brand.i18n.default language: ${language}`);
  return language;
}

export const defaultSettings = (): HostSettings => ({
  apiKey: "",
  baseUrl: defaultBaseUrl(),
  model: "",
  theme: "system",
  language: defaultLanguage(),
  permissionMode: "auto",
});
