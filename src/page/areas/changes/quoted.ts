/** What somebody wrote, below the place where it stands: people read it as it is, and so do agents. */
export const quoted = (place: string, text: string) => [place, ...text.split("\n")].join("\n> ");
