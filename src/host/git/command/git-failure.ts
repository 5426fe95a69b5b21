import { t } from "../../../shared/language/ui-language.ts";
import { settledTerminalText } from "../../../shared/terminal-output/terminal-text.ts";
import { oneLine } from "../../../shared/text/cut-text.ts";
import type { GitResult } from "./git-result.ts";
import { MAX_OUTPUT_BYTES, TIMEOUT_MS } from "./run-git.ts";

const MAX_DETAIL_LENGTH = 200;

/** An error that says what failed, why, what to do, and in brackets git's own message. */
export function failure(what: string, why: string, how: string, detail = ""): Error {
  const message = [what, why, how].filter((part) => part !== "").join(" ");
  const said = oneLine(detail, MAX_DETAIL_LENGTH);
  return new Error(said === "" ? message : `${message} (git: ${said})`);
}

/** Why a run failed: it was stopped, took too long or printed too much, else `otherwise`. */
export function timedOutWhy(result: GitResult, otherwise: string): string {
  if (result.stopped) return t("O comando Git foi interrompido.", "The Git command was stopped.");
  if (result.timedOut) {
    const seconds = TIMEOUT_MS / 1000;
    return t(`O git não respondeu em ${seconds} segundos.`, `Git didn't respond within ${seconds} seconds.`);
  }
  if (result.overflowed) {
    const megabytes = MAX_OUTPUT_BYTES / (1024 * 1024);
    return t(
      `A saída do git passou de ${megabytes} MB e foi interrompida.`,
      `Git output exceeded ${megabytes} MB and was stopped.`,
    );
  }
  return otherwise;
}

export function detailOf(result: GitResult): string {
  return settledTerminalText(result.stderr).trim() || result.spawnError;
}
