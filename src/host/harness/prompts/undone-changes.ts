const NOTE = `

<undone_changes>
Before this request, the user undid changes that you had made to files. Bring them back only if the user asks for it, and read a file again before you rely on what it holds.
</undone_changes>`;

/** Tells the agent of an undo, since its own conversation still says that the changes are there. */
export const undoneChangesPrompt = (prompt: string): string => prompt + NOTE;

export const unwrapUndoneChangesPrompt = (message: string): string =>
  message.endsWith(NOTE) ? message.slice(0, -NOTE.length) : message;
