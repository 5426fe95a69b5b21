import { accessSync, constants, statSync } from "node:fs";
import { productName } from "../../../../shared/brand/brand-record.ts";
import { t } from "../../../../shared/language/ui-language.ts";
import { hostEnvironment } from "../../../environment/environment.ts";

/** The harness can't run isolated here. The message is for the person and must be passed on unchanged. */
export class ProductHarnessResolutionError extends Error {
  override name = "ProductHarnessResolutionError";
}

/**
 * The path of the harness executable, looked up at every start. If the environment names one, no other is used.
 * Failures are only logged.
 */
export function resolveBinary(): string {
  const explicit = (process.env.VORQ_HARNESS_BIN ?? "").trim();
  if (explicit !== "") {
    if (isExecutable(explicit)) return explicit;
    throw new Error(
      t(
        `Não foi possível localizar o harness do ${productName()} configurado explicitamente.`,
        `Couldn't find the ${productName()} harness that was configured explicitly.`,
      ),
    );
  }
  const configured = hostEnvironment().configuredHarnessBin().trim();
  if (configured !== "" && isExecutable(configured)) return configured;
  throw new Error(
    t(
      `Não foi possível localizar o harness do ${productName()}. Verifique a instalação do aplicativo.`,
      `Couldn't find the ${productName()} harness. Check the app's installation.`,
    ),
  );
}

export function isExecutable(file: string): boolean {
  try {
    accessSync(file, process.platform === "win32" ? constants.F_OK : constants.X_OK);
    return statSync(file).isFile();
  } catch {
    return false;
  }
}
