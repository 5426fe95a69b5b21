import { isRemoteCwd } from "../sessions/remote-target.ts";

/** What a session in the cloud has for its folder. */
export const CLOUD_FOLDER = "VORQ Cloud";

/** Whether a session's folder lies on another machine: what is on this one can't be named there. */
export const isElsewhere = (folder: string) => folder === CLOUD_FOLDER || isRemoteCwd(folder);

/**
 * A place on another machine where a new session can begin: one row of the list of places. Whoever has such places
 * offers them to the page by a `placeArea` of `src/page/store/area.ts`.
 */
export interface Place {
  /** What a session there has for its folder: never a path of this machine. */
  folder: string;
  icon: "folder" | "globe";
  name: string;
  /** Where it is, or what it is good for. */
  detail: string;
  /** What kind of place it is, in a word; may be empty. */
  kind: string;
}
