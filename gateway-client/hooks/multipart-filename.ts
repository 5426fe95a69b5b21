import { InvalidRequestError } from "../models/errors/client-errors.ts";
import type { Hook, HookContext, RequestInput } from "./registry.ts";

/** The form field that carries files, by operation. */
const FILE_FIELDS: Readonly<Record<string, string>> = {
  uploadFile: "file",
  extract: "file",
  extractWithSchema: "file",
  transcribe: "file",
  createSkill: "files[]",
  createSkillVersion: "files[]",
};

/** The name that a form gives a file without one. */
const PLACEHOLDER_NAME = "blob";

/** Refuses an upload without a file name before it is sent: the gateway tells a file's type by its name. */
export class MultipartFilenameHook implements Hook {
  beforeCreateRequest({ operationID }: HookContext, input: RequestInput): RequestInput {
    const field = Object.hasOwn(FILE_FIELDS, operationID) ? FILE_FIELDS[operationID] : undefined;
    const { body } = input.options;
    if (!field || !(body instanceof FormData)) return input;
    for (const part of body.getAll(field)) {
      if (typeof part === "string") continue;
      const name = part.name.trim();
      if (!name || name === PLACEHOLDER_NAME) throw new InvalidRequestError(refusal(field, operationID));
    }
    return input;
  }
}

function refusal(field: string, operationID: string): string {
  return (
    `The "${field}" part of the ${operationID} request has no filename and the platform requires one to detect the file type. ` +
    `Pass a File, e.g. new File([bytes], "report.pdf"), or the { fileName, content } object form instead of a raw Blob. ` +
    `(A file literally named "blob" is indistinguishable from the runtime placeholder and is also rejected; include an extension in its name.)`
  );
}
