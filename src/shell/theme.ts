import type { Remove, Theme } from "./contract.ts";
import { Listeners } from "./listeners.ts";

/** The user's choice, or the system's colours as the browser reports them. */
export class ShellTheme implements Theme {
  readonly #events = new Listeners<{ dark: boolean; paint: undefined }>();
  #source: Theme["source"] = "system";
  #systemDark = false;

  get source(): Theme["source"] {
    return this.#source;
  }

  set source(source: Theme["source"]) {
    this.#change(() => {
      this.#source = source;
    });
  }

  get dark(): boolean {
    return this.#source === "system" ? this.#systemDark : this.#source === "dark";
  }

  set systemDark(dark: boolean) {
    this.#change(() => {
      this.#systemDark = dark;
    });
  }

  /** Every change, also of the source alone: a page asks the system or is told. */
  onPaint(listener: () => void): void {
    this.#events.on("paint", listener);
  }

  onChange(listener: (dark: boolean) => void): Remove {
    return this.#events.on("dark", listener);
  }

  #change(change: () => void): void {
    const before = this.dark;
    change();
    this.#events.tell("paint", undefined);
    if (this.dark !== before) this.#events.tell("dark", this.dark);
  }
}
