import type { Method, Nothing } from "../protocol/method.ts";

/** A program of this machine that can open a folder. */
export interface FolderApp {
  id: string;
  name: string;
  /** Address of a picture, "data:…". */
  icon: string | null;
}

export interface FolderAppMethods {
  /** Never empty: the system's file manager is always there. */
  "app/folders/apps": Method<undefined, { apps: FolderApp[] }>;
  "app/folders/open": Method<{ appId: string; path: string }, Nothing>;
}
