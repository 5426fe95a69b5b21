/** Keeps letters and digits of any script, "." and "_"; every run of other characters becomes one "-". */
export function slugify(raw: string): string {
  return raw
    .trim()
    .replace(/[^\p{L}\p{N}._]+/gu, "-")
    .replace(/^[-.]+|[-.]+$/g, "");
}
