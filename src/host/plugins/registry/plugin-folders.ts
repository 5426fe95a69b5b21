import { join, resolve } from "node:path";

// Where a state folder keeps its plugins.

export const pluginsFile = (root: string) => join(resolve(root), "plugins.json");
const pluginsDir = (root: string) => join(resolve(root), "plugins");
/** One clone for each registered marketplace. */
export const marketplacesDir = (root: string) => join(pluginsDir(root), "marketplaces");
/** The installed copies: MARKETPLACE/PLUGIN/VERSION. */
export const pluginCacheDir = (root: string) => join(pluginsDir(root), "cache");
/** What is not finished yet; nothing in it outlives the work that made it. */
export const pluginStagingDir = (root: string) => join(pluginsDir(root), "staging");
/** A plugin's own folder, which outlives its versions. */
export const pluginDataDir = (id: string, root: string) => join(pluginsDir(root), "data", id);
