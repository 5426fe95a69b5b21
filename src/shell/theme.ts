import type { Remove, Theme } from "./contract.ts";
import { Listeners } from "./listeners.ts";

/** The user's choice of colours, or the system's as the browser reports them. */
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

  /** Tells every change, including a switch between the system's colours and the same ones chosen by the user. */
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
