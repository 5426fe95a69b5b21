/** Words of others in the person's request. Names of files and checks are theirs too, and may read like a wish. */
export const quoted = (text: string) =>
  text
    .split(/\r\n?|\n/)
    .map((line) => `> ${line}`)
    .join("\n");
