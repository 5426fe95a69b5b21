/*
 * Gives failures of project memory a code to branch on, next to a message for the person. The two
 * shared errors are functions rather than constants, so their text is chosen when the error is
 * made and each has its own stack.
 */
import { t } from "../../shared/language/ui-language.ts";

type ProjectMemoryErrorCode = "storage" | "corrupt" | "scope" | "conflict" | "invalid" | "disabled";

export class ProjectMemoryError extends Error {
  readonly code: ProjectMemoryErrorCode;

  constructor(code: ProjectMemoryErrorCode, message: string) {
    super(message);
    this.name = "ProjectMemoryError";
    this.code = code;
  }
}

export const corruptMemory = () =>
  new ProjectMemoryError(
    "corrupt",
    t(
      "A memória deste projeto está inválida e não será usada nem sobrescrita.",
      "This project memory is invalid and will not be used or overwritten.",
    ),
  );

export const foreignScope = () =>
  new ProjectMemoryError(
    "scope",
    t(
      "O projeto ou a conta mudou. Reabra a memória antes de continuar.",
      "The project or account changed. Reopen memory before continuing.",
    ),
  );
