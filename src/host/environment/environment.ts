import { type FoundFile, searchFilesOnDisk } from "../files/file-search.ts";
import { openExternalWithOpener } from "./platform-opener.ts";

/** What differs between the programs that run the host: the desktop and the remote runtime. */
export interface HostEnvironment {
  /** The harness executable that this program brings along, or "" for none. */
  configuredHarnessBin(): string;
  workspaceFolders(): { path: string; name: string }[];
  /** Undefined when the person chose none, or where there is no window to ask in. */
  pickFolder(): Promise<string | undefined>;
  /** Fails with a message for the person. */
  openFile(path: string): Promise<void>;
  reviewChanges(file?: { path: string; before: string; after: string }): Promise<void>;
  searchFiles(query: string, cwd: string | undefined, limit: number): Promise<FoundFile[]>;
  /** True when a browser or the system took the link; never fails. */
  openExternal(url: string): Promise<boolean>;
  /** Offer app views of connectors. */
  mcpApps?: boolean;
}

const fallbacks: HostEnvironment = {
  configuredHarnessBin: () => (process.env.VORQ_HARNESS_BIN ?? "").trim(),
  workspaceFolders: () => [],
  pickFolder: async () => undefined,
  openFile: async () => {
    throw new Error("This host cannot open files.");
  },
  reviewChanges: async () => {},
  searchFiles: async (query, cwd, limit) => (cwd ? searchFilesOnDisk(cwd, query, limit) : []),
  openExternal: (url) => openExternalWithOpener(url),
};

/** Set once for the process, before anything reads it. */
let current = fallbacks;

export function setHostEnvironment(environment: Partial<HostEnvironment>): void {
  current = { ...fallbacks, ...environment };
}

export const hostEnvironment = (): HostEnvironment => current;
