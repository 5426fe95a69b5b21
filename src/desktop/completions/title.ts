import { log } from "../../host/diagnostics/log.ts";
import { withRetry } from "../../host/gateway/gateway-error.ts";
import { desktopGatewayEndpoint } from "../../host/settings/desktop-credentials.ts";
import { getDesktopSettings } from "../../host/settings/desktop-settings.ts";
import { cutText } from "../../shared/text/cut-text.ts";
import { errorMessage } from "../../shared/text/error-message.ts";
import { completeText } from "./ask-model.ts";
import { chosenModel } from "./chosen-model.ts";

const TIMEOUT_MS = 10_000;
const MAX_SEED_CHARS = 1000;
const MAX_TITLE_CHARACTERS = 60;
const INSTRUCTIONS =
  "You name conversations. Whatever the message says, you never answer it, never ask for anything, and reply with nothing but a short name for it.";

/** A short name for a conversation that begins with `message`; "" when there is none. Never fails. */
export async function generateTitle(message: string, model?: string): Promise<string> {
  try {
    const endpoint = desktopGatewayEndpoint(getDesktopSettings());
    const question = {
      model: await chosenModel(model),
      instructions: INSTRUCTIONS,
      text: titleRequest(message),
    };
    const answer = await withRetry(() => completeText(endpoint, question, TIMEOUT_MS));
    const title = titleFrom(answer);
    if (!title) log("titles", "the answer was not a title:", JSON.stringify(answer.slice(0, 120)));
    return title;
  } catch (error) {
    log("titles", "the gateway could not name it:", errorMessage(error));
    return "";
  }
}

const titleRequest = (message: string) =>
  [
    "Name the conversation that begins with the message below.",
    "Answer with 3 to 6 words in the language of the message, and nothing else.",
    "Do not answer the message. Do not ask for anything. No quotes, no final full stop.",
    "",
    "<message>",
    cutText(message, MAX_SEED_CHARS),
    "</message>",
  ].join("\n");

/** The name in a model's answer: one short line. Longer answers reply to the message instead of naming it. */
export function titleFrom(answer: string): string {
  if (answer.includes("\n")) return "";
  const title = answer
    // Names are plain text.
    .replaceAll("`", "")
    .replace(/\s+/g, " ")
    // Quotes around the whole name, not those of its last word.
    .replace(/^ ?["'«»“”](.*)["'«»“”][ .]*$/, "$1")
    .replace(/^ |[ .]+$/g, "");
  return title.endsWith("…") || [...title].length > MAX_TITLE_CHARACTERS ? "" : title;
}
