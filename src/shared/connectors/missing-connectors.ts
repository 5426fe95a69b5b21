import { t } from "../language/ui-language.ts";

const OPENING = [
  "As ferramentas MCP configuradas estão indisponíveis:",
  "Configured MCP tools are unavailable:",
] as const;

/** Told at the beginning of a turn that has to do without them. */
export const missingConnectorsText = (failure: string) => `${t(...OPENING)} ${failure}`;

/** Whether an error in a conversation is this one, in whichever language it was told. */
export const isAboutConnectors = (message: string) => OPENING.some((opening) => message.startsWith(opening));
