/** The folders above a relative path with "/" between its parts, the outermost first. */
export function foldersAbove(path: string): string[] {
  const folders = path.split("/").slice(0, -1);
  return folders.map((_, index) => folders.slice(0, index + 1).join("/"));
}
