/** Why the application can't open its window; `message` is in English, for a log. */
export class ShellStartError extends Error {
  readonly kind: "no-display" | "no-browser" | "browser-failed" | "too-slow";
  constructor(kind: ShellStartError["kind"], message: string) {
    super(message);
    this.kind = kind;
  }
}
