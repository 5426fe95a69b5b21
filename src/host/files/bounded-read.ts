import { closeSync, constants, existsSync, fstatSync, openSync, readSync, type Stats } from "node:fs";

/**
 * Reads a file that another program may be writing. Null when it is no regular file, `accept` refuses it, or it grows
 * meanwhile. Throws when it can't be opened. Never waits for a pipe.
 */
export function readBoundedFile(
  file: string,
  accept: (stats: Stats) => boolean,
  { followLinks = true } = {},
): Buffer | null {
  const flags = followLinks ? 0 : (constants.O_NOFOLLOW ?? 0);
  const descriptor = openSync(file, constants.O_RDONLY | (constants.O_NONBLOCK ?? 0) | flags);
  try {
    const stats = fstatSync(descriptor);
    if (!stats.isFile() || !accept(stats)) return null;
    // One byte more than the file's size: if it gets filled, the file has grown.
    const bytes = Buffer.allocUnsafe(stats.size + 1);
    let length = 0;
    for (let read = -1; read !== 0 && length < stats.size; length += read) {
      read = readSync(descriptor, bytes, length, bytes.length - length, null);
    }
    return length > stats.size ? null : bytes.subarray(0, length);
  } finally {
    closeSync(descriptor);
  }
}

/** Everybody waits while such a file is read, and git's own are rarely larger. */
const MAX_PROJECT_BYTES = 1024 * 1024;

/**
 * The text of a file that a project brings along; "" when there is none. Undefined when it can't be read, is too large
 * or is something else, such as a pipe or a link to an endless one.
 */
export function projectText(file: string): string | undefined {
  try {
    const isSmall = ({ size }: Stats) => size <= MAX_PROJECT_BYTES;
    return existsSync(file) ? readBoundedFile(file, isSmall)?.toString("utf8") : "";
  } catch {
    return undefined;
  }
}

/**
 * Reads a small file into `room`, where it stays until the next one is read; null when it is too large or no regular
 * file. Throws when it can't be opened.
 */
export function readSmallFile(file: string, room: Buffer, { followLinks = true } = {}): Buffer | null {
  const flags = followLinks ? 0 : (constants.O_NOFOLLOW ?? 0);
  const descriptor = openSync(file, constants.O_RDONLY | (constants.O_NONBLOCK ?? 0) | flags);
  try {
    // One read is enough: a regular file gives less than asked for only at its end. An idle pipe looks like an empty
    // file, so that is checked.
    const length = readSync(descriptor, room);
    return length === room.length || (length === 0 && !fstatSync(descriptor).isFile())
      ? null
      : room.subarray(0, length);
  } finally {
    closeSync(descriptor);
  }
}
