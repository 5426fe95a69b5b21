import { randomUUID } from "node:crypto";
import {
  close,
  closeSync,
  fchmodSync,
  fsync,
  fsyncSync,
  open,
  openSync,
  renameSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import { basename, dirname, join } from "node:path";

/**
 * Replaces a file whole, readable by its owner alone. Throws when that fails, and the file is then as it was.
 * The folder must stand.
 */
export function writePrivateFile(file: string, text: string, temporary = temporaryFor(file)): void {
  const descriptor = openSync(temporary, "wx", 0o600);
  try {
    try {
      // The process's mask may have taken rights away.
      fchmodSync(descriptor, 0o600);
      writeFileSync(descriptor, text);
      // The new name may reach the disk before the text: after a power failure the file would be empty.
      fsyncSync(descriptor);
    } finally {
      closeSync(descriptor);
    }
    renameSync(temporary, file);
  } catch (error) {
    rmSync(temporary, { force: true });
    throw error;
  }
}

const temporaryFor = (file: string) =>
  join(dirname(file), `.${basename(file)}.${process.pid}.${randomUUID()}.tmp`);

/** Has what was written to the file, also by another process, outlive a power failure. Nobody waits for it. */
export function flushFile(file: string): void {
  open(file, "r+", (error, descriptor) => {
    if (!error) fsync(descriptor, () => close(descriptor, () => {}));
  });
}
