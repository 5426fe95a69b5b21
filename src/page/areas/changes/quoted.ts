/**
 * A quoted text below its place in the file, in a form that both people and agents can read. A line of its own in a
 * file's name would read as the person's words.
 */
export const quoted = (place: string, text: string) =>
  [place.replace(/[\r\n]+/g, " "), ...text.split(/\r\n?|\n/)].join("\n> ");
