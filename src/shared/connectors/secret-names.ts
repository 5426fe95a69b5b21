// Names of headers and variables that usually contain secrets.

const SECRET_HEADER = /authorization|cookie|token|secret|api[-_]?key/i;
const SECRET_ENV_NAME = /token|secret|key|password|passwd|senha|auth|credential|cookie/i;

export const isSecretHeader = (name: string) => SECRET_HEADER.test(name);
export const isSecretVariable = (name: string) => SECRET_ENV_NAME.test(name);

/** The name of the variable that stores the secret of a server's header or environment variable. */
export function secretVariableName(server: string, name: string): string {
  const joined = `${server}_${name}`
    .replace(/[^A-Za-z0-9_]+/g, "_")
    .replace(/^_+|_+$/g, "")
    .toUpperCase();
  if (joined === "") return "MCP_SECRET_0";
  return /^\d/.test(joined) ? `MCP_${joined}` : joined;
}
