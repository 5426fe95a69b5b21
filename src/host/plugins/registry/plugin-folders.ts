import { join, resolve } from "node:path";

// The files and folders for plugins below a state folder.

export const pluginsFile = (root: string) => join(resolve(root), "plugins.json");
const pluginsDir = (root: string) => join(resolve(root), "plugins");
/** One clone for each registered marketplace. */
export const marketplacesDir = (root: string) => join(pluginsDir(root), "marketplaces");
/** The installed copies: MARKETPLACE/PLUGIN/VERSION. */
export const pluginCacheDir = (root: string) => join(pluginsDir(root), "cache");
/** Unfinished installations; each is removed by the call that made it. */
export const pluginStagingDir = (root: string) => join(pluginsDir(root), "staging");
/** A plugin's own data folder, which stays when its version changes. */
export const pluginDataDir = (id: string, root: string) => join(pluginsDir(root), "data", id);
