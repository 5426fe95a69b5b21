import { setHostEnvironment } from "../host/environment/environment.ts";
import { t } from "../shared/language/ui-language.ts";
import type { Shell } from "../shell/contract.ts";
import { locateHarness } from "./harness-executable.ts";

/** Gives the host what only a desktop has. Must run before the bridge is made, which reads it once. */
export function configureHostEnvironment(shell: Shell): void {
  const { resources, program } = shell.folders;
  const harness = locateHarness({ packaged: shell.packaged, resources, program }) ?? "";
  setHostEnvironment({
    configuredHarnessBin: () => harness,
    pickFolder: () =>
      shell.dialogs.openFolder({
        title: t("Escolha a pasta de trabalho", "Choose the working folder"),
        message: t(
          "O agente terá acesso de leitura e escrita a esta pasta.",
          "The agent will have read and write access to this folder.",
        ),
        button: t("Selecionar", "Select"),
      }),
    openExternal: (url) => openInBrowser(shell, url),
    mcpApps: true,
    openFile: async (path) => {
      const problem = await shell.system.openPath(path);
      if (problem) throw new Error(problem);
    },
  });
}

/** Sign-in pages never open inside the workbench, whatever the link settings say. */
export async function openInBrowser(shell: Shell, address: string): Promise<boolean> {
  if (!URL.canParse(address)) return false;
  const url = new URL(address);
  if (url.protocol !== "http:" && url.protocol !== "https:") return false;
  try {
    return await shell.system.openAddress(url.href);
  } catch {
    return false;
  }
}
