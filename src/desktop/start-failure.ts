/*
 * Turns whatever stopped the start into one sentence, worded in Portuguese and English for t. A
 * ShellStartError is sorted by its kind and by phrases in its message. Of other errors, those that
 * tell of an unwritable path name that path, and the rest go to errorMessage.
 */
import { t } from "../shared/language/ui-language.ts";
import { diskFullMessage, errorMessage } from "../shared/text/error-message.ts";
import { ShellStartError } from "../shell/start-error.ts";

const UNWRITABLE = ["EACCES", "EPERM", "EROFS"];

/** The message for a person whose application did not start. The original error is in the log. */
export function startFailureMessage(error: unknown): string {
  if (error instanceof ShellStartError) return shellMessage(error);
  const { code, path } = error as NodeJS.ErrnoException;
  // The sentence needs the path, so EACCES without one gets the general message, as does ENOENT
  // with one.
  if (!path || !code || !UNWRITABLE.includes(code)) return errorMessage(error);
  return t(`Não há permissão para escrever em ${path}.`, `There is no permission to write to ${path}.`);
}

function shellMessage({ kind, message }: ShellStartError): string {
  if (kind === "no-browser") {
    return t(
      "Nenhum navegador Chromium, Chrome ou Edge foi encontrado. Instale um deles e abra de novo.",
      "No Chromium, Chrome or Edge browser was found. Install one of them and start again.",
    );
  }
  // From here on phrases in the message count as well as the kind, and the first match wins:
  // "too-slow" with "No usable sandbox" in its message gives the sandbox advice, not the advice to
  // wait.
  if (kind === "no-display" || message.includes("Missing X server")) {
    return t("Não há tela em que abrir uma janela.", "There is no display to open a window on.");
  }
  if (message.includes("No usable sandbox")) {
    return t(
      "O sistema não deixa o navegador isolar as páginas. No Debian, instale o pacote chromium-sandbox; em outros sistemas, o Chrome ou o Edge.",
      "The system doesn't let the browser isolate its pages. On Debian, install the package chromium-sandbox; on other systems, Chrome or Edge.",
    );
  }
  if (/no space left on device/i.test(message)) return diskFullMessage();
  if (kind === "too-slow") {
    return t(
      "A janela demorou demais para abrir. O computador talvez esteja ocupado: espere um pouco e abra de novo.",
      "The window took too long to open. The computer may be busy: wait a moment and start again.",
    );
  }
  return t(
    "O navegador que desenha a janela não abriu. Atualize-o ou instale outro: Chromium, Chrome ou Edge.",
    "The browser that draws the window did not open. Update it or install another one: Chromium, Chrome or Edge.",
  );
}
