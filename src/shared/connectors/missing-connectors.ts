import { t } from "../language/ui-language.ts";

const OPENING = [
  "As ferramentas MCP configuradas estão indisponíveis:",
  "Configured MCP tools are unavailable:",
] as const;

/** The message at the beginning of a turn without some of its connectors. */
export const missingConnectorsText = (failure: string) => `${t(...OPENING)} ${failure}`;

/** Whether an error message is this one, in any language. */
export const isAboutConnectors = (message: string) => OPENING.some((opening) => message.startsWith(opening));
