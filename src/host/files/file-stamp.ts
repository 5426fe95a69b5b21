import type { BigIntStats } from "node:fs";

/** Changes whenever the file does, if every write replaces the file, as ours and git's do. */
export const fileStamp = ({ ino, size, mtimeNs, ctimeNs }: BigIntStats) =>
  `${ino} ${size} ${mtimeNs} ${ctimeNs}`;
