/** The result of reading a state file. The version is the SHA-256 of its text. */
export type JsonReadResult =
  | { status: "ok"; version: string; value: unknown }
  | { status: "missing" }
  | { status: "corrupt"; error: string };
