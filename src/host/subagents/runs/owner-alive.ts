/** Whether the owner of a record may still be at work on it. */
export type OwnerTest = (pid: number, ownerId: string) => boolean;

/** Only a process that surely is gone counts as dead. */
export const subagentOwnerAlive: OwnerTest = (pid) => {
  if (!Number.isInteger(pid) || pid < 1) return true;
  try {
    process.kill(pid, 0);
    return true;
  } catch (error) {
    return (error as NodeJS.ErrnoException).code !== "ESRCH";
  }
};
