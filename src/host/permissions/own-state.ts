import { isInsideProject } from "../files/path-containment.ts";
import { storeRoot } from "../state/state-directory.ts";

/** Whether the folder contains the workbench's settings, rules and keys, as the home folder does. */
export const holdsOwnState = (folder: string, root = storeRoot()) => isInsideProject(root, folder);

/** Whether the path neither belongs to the workbench's state nor contains it. */
export const isApartFromOwnState = (path: string) =>
  !isInsideProject(path, storeRoot()) && !holdsOwnState(path);
