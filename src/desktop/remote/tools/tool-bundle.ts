/*
 * Turns a tool's folder into a list of base64 files with paths relative to that folder, and
 * rewrites a plugin's list so that it works on another machine. `readTree` walks depth first and
 * keeps running totals of entries, files and bytes across the whole walk, failing at the first
 * limit passed. `portablePluginFiles` then works purely on such a list: it puts the given
 * connectors into the manifest and drops the files that used to declare them. It touches neither
 * the disk nor the list it was given.
 */
import { readdir, realpath } from "node:fs/promises";
import { join, posix, relative, resolve, sep } from "node:path";
import { readBoundedFile } from "../../../host/files/bounded-read.ts";
import { reference } from "../../../host/plugins/package/contained-path.ts";
import type { PluginConfigField } from "../../../host/plugins/package/manifest.ts";
import { refuseLinks, safePath } from "../../../host/remote/provisioning/bundle-path.ts";
import {
  MAX_BUNDLE_BYTES,
  MAX_FILE_BYTES,
  MAX_FILES,
  type RemoteToolFile,
  staysHere,
} from "../../../host/remote/provisioning/payload.ts";
import type { McpServerEntry } from "../../../shared/connectors/server-entry.ts";
import { t } from "../../../shared/language/ui-language.ts";
import { asArray, asRecord, asString } from "../../../shared/text/json-values.ts";

/**
 * The folder itself has depth 0, so folders 24 levels below it are still read and the next level
 * fails.
 */
const MAX_DEPTH = 24;
/** Counts the entries that are left out too. */
const MAX_ENTRIES = 2 * MAX_FILES;
const MANIFEST = ".claude-plugin/plugin.json";

/** All files of a tool's folder but secrets and what is generated. */
export async function readTree(folder: string): Promise<RemoteToolFile[]> {
  const named = resolve(folder);
  await refuseLinks(named, named);
  // The walk starts at the real path, so that `relative` in `take` compares two paths of the same
  // form.
  const root = await realpath(named);
  const files: RemoteToolFile[] = [];
  let entries = 0;
  let bytes = 0;

  const take = (path: string) => {
    let isWithin = false;
    let isExecutable = false;
    const content = readBoundedFile(
      path,
      ({ size, mode }) => {
        // `bytes` holds what earlier files took, so a small file can be refused when the bundle is
        // nearly full. Both flags are set here for use after the read.
        isWithin = size <= MAX_FILE_BYTES && bytes + size <= MAX_BUNDLE_BYTES && files.length < MAX_FILES;
        isExecutable = (mode & 0o111) !== 0;
        return isWithin;
      },
      { followLinks: false },
    );
    if (!content) {
      throw new Error(
        isWithin
          ? t("A ferramenta excede o limite de transferência.", "The tool exceeds the transfer limit.")
          : t(
              "A ferramenta excede o limite de transferência de 8 MiB.",
              "The tool exceeds the 8 MiB transfer limit.",
            ),
      );
    }
    // Adds the length really read, before base64 makes it about a third longer.
    bytes += content.length;
    files.push({
      path: safePath(relative(root, path).split(sep).join("/")),
      data: content.toString("base64"),
      // Windows has no such right, so the file's first bytes have to tell.
      executable: process.platform === "win32" ? content.subarray(0, 2).toString() === "#!" : isExecutable,
    });
  };

  const walk = async (place: string, depth: number): Promise<void> => {
    if (depth > MAX_DEPTH) {
      throw new Error(t("A árvore da ferramenta é profunda demais.", "The tool tree is too deep."));
    }
    for (const entry of await readdir(place, { withFileTypes: true })) {
      // Counted before anything is skipped, so a huge folder of left-out entries ends the walk
      // too.
      entries += 1;
      if (entries > MAX_ENTRIES) {
        throw new Error(t("A ferramenta contém arquivos demais.", "The tool contains too many files."));
      }
      // Comes before `staysHere`, so a link is refused even under a name that would be left out.
      if (entry.isSymbolicLink()) {
        throw new Error(
          t("Links simbólicos não podem ser transferidos.", "Symbolic links cannot be transferred."),
        );
      }
      // Skips a folder along with what is in it, since the walk doesn't descend.
      if (staysHere(entry.name)) continue;
      const path = join(place, entry.name);
      if (entry.isDirectory()) await walk(path, depth + 1);
      else if (entry.isFile()) take(path);
      else
        throw new Error(t("A ferramenta contém um arquivo especial.", "The tool contains a special file."));
    }
  };
  await walk(root, 0);
  return files;
}

interface PluginParts {
  /** Already in the form in which they work on another machine. */
  servers: Readonly<Record<string, McpServerEntry>>;
  includeCredentials: boolean;
  userConfig: readonly PluginConfigField[];
}

/** A plugin's files, with all its connectors in the manifest and nothing in them that holds only on this machine. */
export function portablePluginFiles(
  files: readonly RemoteToolFile[],
  { servers, includeCredentials, userConfig }: PluginParts,
): RemoteToolFile[] {
  const manifestFile = files.find(({ path }) => path === MANIFEST);
  if (!manifestFile) {
    throw new Error(t("O manifesto do plugin está ausente.", "The plugin manifest is missing."));
  }
  // Malformed JSON throws from the parser itself; the check below is for valid JSON that is no
  // object, such as a list.
  const manifest = asRecord(JSON.parse(Buffer.from(manifestFile.data, "base64").toString("utf8")));
  if (!manifest) throw new Error(t("Manifesto de plugin inválido.", "Invalid plugin manifest."));
  // `mcpServers` may be one value or a list. Only strings name files; objects written inline yield
  // nothing here, as the new field replaces them.
  const declared = (asArray(manifest.mcpServers) ?? [manifest.mcpServers]).flatMap(
    (place) => asString(place) ?? [],
  );
  const replaced = new Set([".mcp.json", ...declared.map(belowPlugin)]);
  const secrets = new Set(userConfig.flatMap(({ key, sensitive }) => (sensitive ? key : [])));
  // A secret field loses its default unless credentials go along, but stays declared, so that its
  // value can still be asked for.
  const asked = Object.entries(asRecord(manifest.userConfig) ?? {}).map(([key, value]) => {
    const { default: preset, ...field } = asRecord(value) ?? {};
    return [key, !includeCredentials && secrets.has(key) && asRecord(value) ? field : value] as const;
  });
  // The order matters: the later fields override those of the spread manifest. A manifest without
  // `userConfig` doesn't gain one.
  const portable = {
    ...manifest,
    mcpServers: servers,
    ...(asRecord(manifest.userConfig) && { userConfig: Object.fromEntries(asked) }),
  };
  const data = Buffer.from(JSON.stringify(portable)).toString("base64");
  // The dropped files would otherwise declare the connectors a second time in their old form. The
  // manifest keeps its place, path and executable flag.
  return files
    .filter(({ path }) => !replaced.has(path))
    .map((file) => (file === manifestFile ? { ...file, data } : file));
}

/**
 * Gives declared places the form of the listed paths: "./conf\mcp.json" becomes "conf/mcp.json".
 * Otherwise the set would not match them.
 */
const belowPlugin = (place: string) =>
  posix.normalize(place.replace(reference("CLAUDE_PLUGIN_ROOT"), ".").replaceAll("\\", "/"));
