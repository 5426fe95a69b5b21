/*
 * Builds the errors that reading a workspace can end in, as functions, so that `t` chooses the
 * language when the error occurs.
 */
import { t } from "../../../shared/language/ui-language.ts";

/**
 * The 30 seconds are written into both texts and must match `TIMEOUT_MS` in bounded-reader.ts.
 */
export const tooSlow = () =>
  new Error(
    t(
      "A verificação do espaço de trabalho excedeu 30 segundos.",
      "The workspace fingerprint exceeded 30 seconds.",
    ),
  );

export const changed = () =>
  new Error(
    t(
      "O espaço de trabalho mudou durante a verificação. Tente novamente.",
      "The workspace changed while its fingerprint was being read. Try again.",
    ),
  );

export const unsupported = () =>
  new Error(
    t(
      "O fluxo de trabalho não pode verificar submódulos, repositórios aninhados ou arquivos especiais.",
      "The workflow cannot fingerprint submodules, nested repositories or special files.",
    ),
  );

/**
 * The file count must match `MAX_FILES` in git-snapshot.ts.
 */
export const tooLarge = () =>
  new Error(
    t(
      "O espaço de trabalho excede o limite de 20.000 arquivos ou 256 MiB para fluxos de trabalho.",
      "The workspace exceeds the workflow limit of 20,000 files or 256 MiB.",
    ),
  );
