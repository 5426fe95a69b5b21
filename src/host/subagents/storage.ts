/*
 * Finds the folders of the agent store and reads agent files from them, refusing symbolic links on
 * both paths. subagentDirectory resolves the root to its real path, then checks the parts below it
 * one at a time from the top, creating missing ones on request. readSubagentText opens a file once
 * and does its checks and its read on that one descriptor. Refusals by these checks are
 * SubagentValidationError, while errors of the file system calls pass through unchanged.
 */
import {
  closeSync,
  constants,
  fstatSync,
  lstatSync,
  mkdirSync,
  openSync,
  readFileSync,
  realpathSync,
} from "node:fs";
import { join, relative, resolve, sep } from "node:path";
import { t } from "../../shared/language/ui-language.ts";
import { isWithin } from "../files/path-containment.ts";
import { storeRoot } from "../state/state-directory.ts";
import { SubagentValidationError } from "./definitions/definition-errors.ts";
import { MAX_SUBAGENT_BYTES } from "./definitions/definition-file.ts";

/**
 * A folder of the store; throws if it is a link or lies behind one. The path is always the same, as locks require.
 * Without `create` the folder may be missing.
 */
export function subagentDirectory(root = storeRoot(), child = "agents", create = false): string {
  const wanted = resolve(root);
  if (create) mkdirSync(wanted, { recursive: true, mode: 0o700 });
  // Throws when the root is missing, so without `create` only the parts below it may be absent.
  // Links in the root's own path are resolved here, not refused.
  const canonicalRoot = realpathSync(wanted);
  const folder = join(canonicalRoot, child);
  if (!isWithin(canonicalRoot, folder)) {
    throw new SubagentValidationError(
      t(
        "O diretório de agentes está fora da raiz de armazenamento.",
        "The agent directory escapes its storage root.",
      ),
    );
  }
  let reached = canonicalRoot;
  for (const part of relative(canonicalRoot, folder).split(sep).filter(Boolean)) {
    reached = join(reached, part);
    // lstat describes a link itself, so a link to a directory fails isDirectory below; stat would
    // follow it.
    const found = lstatSync(reached, { throwIfNoEntry: false });
    if (!found && create) mkdirSync(reached, { recursive: true, mode: 0o700 });
    if (found && !found.isDirectory()) {
      throw new SubagentValidationError(
        t(
          "Os diretórios de agentes devem ser diretórios reais, sem links simbólicos.",
          "Agent directories must not be symbolic links or non-directories.",
        ),
      );
    }
  }
  return folder;
}

/** The text of a regular file; links are not followed. */
export function readSubagentText(file: string, maxBytes = MAX_SUBAGENT_BYTES): string {
  // Keeps a named pipe from blocking.
  const flags = constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0) | (constants.O_NONBLOCK ?? 0);
  const descriptor = openSync(file, flags);
  try {
    const status = fstatSync(descriptor);
    if (!status.isFile() || status.size > maxBytes) {
      throw new SubagentValidationError(
        t(
          `O arquivo do agente não é um arquivo regular ou excede ${maxBytes} bytes.`,
          `The agent file is not a regular file or exceeds ${maxBytes} bytes.`,
        ),
      );
    }
    const text = readFileSync(descriptor, "utf8");
    // Counted again because the file may have grown since fstat, and because an invalid byte
    // decodes to a replacement character of three bytes.
    if (Buffer.byteLength(text) <= maxBytes) return text;
    throw new SubagentValidationError(
      t(`O arquivo do agente excede ${maxBytes} bytes.`, `The agent file exceeds ${maxBytes} bytes.`),
    );
  } finally {
    closeSync(descriptor);
  }
}
