/** A quoted text below its place in the file, in a form that both people and agents can read. */
export const quoted = (place: string, text: string) => [place, ...text.split("\n")].join("\n> ");
