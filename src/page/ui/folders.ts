import { isProjectless } from "../../shared/sessions/projectless-folder.ts";
import { fileLabel } from "../../shared/shell-texts/tool-texts.ts";
import { shellCopy } from "./text.ts";

/** A session's folder by its name. */
export const folderName = (folder: string) =>
  folder === "" || isProjectless(folder) ? shellCopy.noProject() : fileLabel(folder);
