import { canonicalPath, isWithin } from "../files/path-containment.ts";
import { storeRoot } from "../state/state-directory.ts";

/** Whether the folder contains the workbench's settings, rules and keys, as the home folder does. */
export const holdsOwnState = (folder: string, root = storeRoot()) => leadsInto(root, folder);

/** Whether the path neither belongs to the workbench's state nor contains it. */
export const isApartFromOwnState = (path: string) => !leadsInto(path, storeRoot()) && !holdsOwnState(path);

/** In whatever letter case, since most drives on macOS find the folder under each. */
const leadsInto = (path: string, folder: string) =>
  isWithin(canonicalPath(folder).toLowerCase(), canonicalPath(path).toLowerCase());
