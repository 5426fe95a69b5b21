// These patterns run over tools' input and output, which may be hostile: none may scan the same text from more than
// one starting point.

const SUFFIX = String.raw`(?:\.[\w.-]+)?`;
const SECRET_FILES = [
  String.raw`\.env${SUFFIX}`,
  String.raw`\.?credentials?${SUFFIX}`,
  String.raw`\.?secrets?${SUFFIX}`,
  `id_(?:rsa|dsa|ecdsa|ed25519)${SUFFIX}`,
  String.raw`\.(?:netrc|npmrc|pypirc)`,
].join("|");
const SECRET_FILE = new RegExp(
  String.raw`(?:(?<=^|[\s"'\x60=:()[\]{},;<>|/\\])(?:${SECRET_FILES})|\.(?:pem|key|p12|pfx))(?=$|[\s"'\x60()[\]{},;<>|/\\])`,
  "i",
);
const PRIVATE_KEY = /-----BEGIN (?:[a-z0-9]+ )*PRIVATE KEY-----/i;

/** Whether a text holds a private key or names a file that usually holds secrets. */
export function isSensitive(text: string): boolean {
  return PRIVATE_KEY.test(text) || SECRET_FILE.test(text);
}

const QUOTED = String.raw`"(?:\\[\s\S]|[^"\\])*(?:"|$)|'(?:\\[\s\S]|[^'\\])*(?:'|$)`;
const SECRETS: [RegExp, string][] = [
  // Credentials in headers, to the end of the line.
  [
    new RegExp(String.raw`((?:authorization|cookie)["']?\s*[:=]\s*)(?:${QUOTED}|[^\r\n"']+)`, "gi"),
    "$1[redacted]",
  ],
  // Values after names that end like the name of a secret. In Portuguese the word comes first, as in "SENHA_BANCO".
  [
    new RegExp(
      String.raw`((?:api[_-]?key|token|password|passwd|(?<!de|re)senha\w{0,40}|secret(?:[_-]?key)?|private[_-]?key|session[_-]?cookie)["']?\s*[=:]\s*)(?:${QUOTED}|[^\s"',;}\]]+)`,
      "gi",
    ),
    "$1[redacted]",
  ],
  // Tokens of a known form.
  [
    /\b(?:sk-[\w-]{12,}|gh[pousr]_\w{12,}|github_pat_\w{12,}|xox[baprs]-[A-Za-z0-9-]{12,}|(?:AKIA|ASIA)[A-Z0-9]{16})\b/g,
    "[redacted]",
  ],
  [/\bey[IJ][\w-]*\.[\w-]+\.[\w-]+/g, "[redacted]"],
  [/(https?:\/\/)[^\s/@:]+:[^\s/@]+(?=@)/gi, "$1[redacted]"],
];

export function redactSecrets(text: string): string {
  return SECRETS.reduce((redacted, [secret, replacement]) => redacted.replace(secret, replacement), text);
}
