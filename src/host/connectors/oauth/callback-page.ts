/*
 * Answers the browser with a small page of its own at the end of a sign-in. The outcome picks the
 * status code and the texts, and the page is built as one string with its style inline, so it
 * needs no further request. The product name is escaped once, before it goes into the title and
 * the texts.
 */
import type { ServerResponse } from "node:http";
import { productName } from "../../../shared/brand/brand-record.ts";
import { getLanguage, t } from "../../../shared/language/ui-language.ts";

type CallbackOutcome = "success" | "failure" | "unknown";

/** What the browser shows once it has come back. */
export function sendPage(response: ServerResponse, outcome: CallbackOutcome): void {
  const page = callbackPage(outcome);
  // A refused sign-in and an unknown request both get 400. The length is counted in bytes, since a
  // letter such as "ç" takes two in UTF-8 and a count of characters would cut the page short. The
  // policy allows inline style and nothing else, so a script or an image added to the page
  // wouldn't load.
  response.writeHead(outcome === "success" ? 200 : 400, {
    "content-type": "text/html; charset=utf-8",
    "content-length": Buffer.byteLength(page),
    "content-security-policy": "default-src 'none'; style-src 'unsafe-inline'",
    "referrer-policy": "no-referrer",
    "cache-control": "no-store",
    connection: "close",
  });
  response.end(page);
}

function callbackPage(outcome: CallbackOutcome): string {
  // Whatever is put into the template below goes in as it is, so text that doesn't come from this
  // code has to be escaped here.
  const product = escaped(productName());
  const [heading, text] = textsOf(outcome, product);
  return `<!doctype html>
<html lang="${getLanguage()}">
<head>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<title>${heading} · ${product}</title>
<style>
  :root { color-scheme: light dark; font: 16px/1.5 system-ui, sans-serif; }
  body { display: grid; place-content: center; min-height: 100vh; margin: 0; padding: 0 24px; box-sizing: border-box; text-align: center; }
  h1 { margin: 0 0 8px; font-size: 22px; }
  p { margin: 0; max-width: 34em; opacity: .75; }
</style>
</head>
<body>
<main><h1>${heading}</h1><p>${text}</p></main>
</body>
</html>
`;
}

/**
 * Expects the product name already escaped, because the texts go straight into the HTML.
 */
function textsOf(outcome: CallbackOutcome, product: string): [string, string] {
  switch (outcome) {
    case "success":
      return [
        t("Conectado", "Connected"),
        t(
          `Você pode fechar esta aba e voltar ao ${product}.`,
          `You can close this tab and go back to ${product}.`,
        ),
      ];
    case "failure":
      return [
        t("A conexão falhou", "The connection failed"),
        t(
          `A autorização foi recusada. Volte ao ${product} e tente novamente.`,
          `The authorization was refused. Go back to ${product} and try again.`,
        ),
      ];
    case "unknown":
      return [
        t("Solicitação desconhecida", "Unknown request"),
        t(
          `Esta página não corresponde a uma conexão em andamento no ${product}.`,
          `This page doesn't match a connection in progress in ${product}.`,
        ),
      ];
  }
}

/**
 * Replaces each character by its numeric reference in a single pass, so that the new "&" isn't
 * escaped again: "A&B" becomes "A&#38;B".
 */
const escaped = (text: string) => text.replace(/[&<>"']/g, (character) => `&#${character.charCodeAt(0)};`);
