/** The text as one word of a POSIX shell's command line, whatever it holds. */
export const shellWord = (text: string) => `'${text.replaceAll("'", "'\\''")}'`;
