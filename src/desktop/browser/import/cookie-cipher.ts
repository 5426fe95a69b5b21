import { createDecipheriv, createHash, pbkdf2 } from "node:crypto";
import { promisify } from "node:util";

// Chromium's published scheme for encrypting cookies on macOS.
const SALT = "saltysalt";
const ITERATIONS = 1003;
const KEY_BYTES = 16;
const VECTOR = Buffer.alloc(16, " ");
const HOST_DIGEST_BYTES = 32;
/** From this version of the database on, a value begins with the digest of its host. */
const VERSION_WITH_HOST = 24;

const deriveBytes = promisify(pbkdf2);

export const cookieKey = (password: string): Promise<Buffer> =>
  deriveBytes(password, SALT, ITERATIONS, KEY_BYTES, "sha1");

/** The decrypted value, or null when the key is wrong or the value is damaged. */
export function decryptCookie(
  key: Buffer,
  { encrypted, host }: { encrypted: Buffer; host: string },
  databaseVersion: number,
): string | null {
  if (!/^v1[01]$/.test(encrypted.toString("latin1", 0, 3))) return null;
  try {
    const decipher = createDecipheriv("aes-128-cbc", key, VECTOR);
    let plain = Buffer.concat([decipher.update(encrypted.subarray(3)), decipher.final()]);
    if (databaseVersion >= VERSION_WITH_HOST) {
      const digest = createHash("sha256").update(host).digest();
      if (!digest.equals(plain.subarray(0, HOST_DIGEST_BYTES))) return null;
      plain = plain.subarray(HOST_DIGEST_BYTES);
    }
    return new TextDecoder("utf-8", { fatal: true, ignoreBOM: true }).decode(plain);
  } catch {
    return null;
  }
}
