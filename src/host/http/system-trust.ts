import { existsSync, readFileSync } from "node:fs";
import { createSecureContext, rootCertificates, type SecureContext } from "node:tls";

/** Where the distributions keep the certificates that the whole system trusts. */
const BUNDLES = [
  "/etc/ssl/certs/ca-certificates.crt",
  "/etc/pki/tls/certs/ca-bundle.crt",
  "/etc/ssl/ca-bundle.pem",
  "/etc/ssl/cert.pem",
];

const UNKNOWN_AUTHORITY = new Set([
  "DEPTH_ZERO_SELF_SIGNED_CERT",
  "SELF_SIGNED_CERT_IN_CHAIN",
  "UNABLE_TO_GET_ISSUER_CERT_LOCALLY",
  "UNABLE_TO_VERIFY_LEAF_SIGNATURE",
]);

/**
 * Makes all programs that are started from here trust what the system trusts. Node.js has a list of its own, but many
 * companies sign what passes their network with a certificate that only the system knows.
 */
export function passOnSystemTrust(): void {
  const bundle = BUNDLES.find((file) => existsSync(file));
  if (bundle) process.env.NODE_EXTRA_CA_CERTS ??= bundle;
}

let trust: SecureContext | undefined;

/** For this process, which had read the variable before it was set. Undefined until a server needs it. */
export const systemTrust = () => trust;

/** Whether a server that was refused with `tried` may be accepted with the system's trust. */
export function mayTrustSystem({ code = "" }: NodeJS.ErrnoException, tried?: SecureContext): boolean {
  const file = process.env.NODE_EXTRA_CA_CERTS;
  if (tried || !file || !UNKNOWN_AUTHORITY.has(code)) return false;
  try {
    trust ??= createSecureContext({ ca: [...rootCertificates, readFileSync(file)] });
    return true;
  } catch {
    // The person's variable may name a file that is gone; Node.js does without it too.
    return false;
  }
}
