import { isRemoteCwd } from "../sessions/remote-target.ts";

/** The `folder` of sessions in the cloud. */
export const CLOUD_FOLDER = "VORQ Cloud";

/** Whether a session's folder is on another machine, which can't use paths of this one. */
export const isElsewhere = (folder: string) => folder === CLOUD_FOLDER || isRemoteCwd(folder);

/**
 * A place on another machine where new sessions can begin; a row in the list of places. Areas offer them through
 * `placeArea` in `src/page/store/area.ts`.
 */
export interface Place {
  /** The `folder` of sessions there; never a path on this machine. */
  folder: string;
  icon: "folder" | "globe";
  name: string;
  /** Its location or purpose. */
  detail: string;
  /** The kind of place in one word; may be empty. */
  kind: string;
}
