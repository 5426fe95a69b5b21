import { closeSync, constants, fstatSync, openSync, readSync, type Stats } from "node:fs";

/**
 * The bytes of a file that somebody else may be writing, or null when it is no file, `accept` refuses it, or it grows
 * while it is read. Throws when it cannot be opened. A pipe does not hold the host up.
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
    // One more than there should be: a file that fills it has grown.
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

/**
 * The bytes of one of many small files, in `room` until the next one is read; null when they fill it or it is no file.
 * Throws when it cannot be opened.
 */
export function readSmallFile(file: string, room: Buffer, { followLinks = true } = {}): Buffer | null {
  const flags = followLinks ? 0 : (constants.O_NOFOLLOW ?? 0);
  const descriptor = openSync(file, constants.O_RDONLY | (constants.O_NONBLOCK ?? 0) | flags);
  try {
    // A file gives less than it is asked for only at its end. A pipe that nobody writes to looks like an empty one.
    const length = readSync(descriptor, room);
    return length === room.length || (length === 0 && !fstatSync(descriptor).isFile())
      ? null
      : room.subarray(0, length);
  } finally {
    closeSync(descriptor);
  }
}
