import { text } from "../../../../language.ts";
import type { ToolItem } from "../../../../store/session/turn.ts";
import type { StepText } from "./verbs.ts";

// The name of the tool as which the host reports a plugin's hook.
export const HOOK_TOOL = "plugin_hook";

export const hookText = ({ args }: ToolItem): StepText => ({
  icon: "spark",
  verb:
    args.event === "TurnComplete"
      ? text("Hook ao terminar", "Hook at the end")
      : text("Hook ao começar", "Hook at the start"),
  object: typeof args.plugin === "string" ? args.plugin : "",
});

/** The hook's result in one word; the output begins with "PLUGIN (EVENT): WORD". */
export function hookVerdict(output: string): string {
  const verdict = /^\S+ \(\w+\): ([a-z-]+)/.exec(output)?.[1] ?? "";
  return VERDICTS.get(verdict)?.() ?? verdict;
}

const VERDICTS = new Map([
  ["success", () => text("concluído", "done")],
  ["untrusted", () => text("recusado", "refused")],
  ["failed", () => text("falhou", "failed")],
  ["timeout", () => text("passou do tempo", "timed out")],
  ["output-limit", () => text("saída longa demais", "too much output")],
  ["cancelled", () => text("interrompido", "stopped")],
  ["changed", () => text("mudou antes de rodar", "changed before it ran")],
  ["revoked", () => text("permissão retirada", "permission withdrawn")],
  ["unavailable", () => text("sem isolamento aqui", "no sandbox here")],
]);
