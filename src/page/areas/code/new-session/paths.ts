/** "/home/ana/projetos/loja" as "~/projetos/loja"; other paths stay whole. */
export function homeRelative(path: string): string {
  return path.replace(/^(?:\/home\/[^/]+|\/Users\/[^/]+|[A-Za-z]:\\Users\\[^\\]+)(?=[/\\]|$)/, "~");
}
