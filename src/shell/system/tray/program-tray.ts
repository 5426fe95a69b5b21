import { type ChildProcess, spawn } from "node:child_process";
import { createInterface } from "node:readline";
import type { MenuAction, MenuItem, Notification, TrayImage, TrayOptions } from "../../contract.ts";
import { squarePng } from "../../png.ts";
import type { StatusTray } from "./tray.ts";

/**
 * A program of the system with a script that shows an icon until its input ends. Each input line contains one part of
 * the icon as JSON; each output line reports an event in words and numbers.
 */
export interface TrayProgram {
  program: string;
  words: string[];
}

interface Entry {
  label?: string;
  number?: number;
  enabled?: boolean;
  items?: Entry[];
}

/** A program that repeatedly ends this soon after its start is not started again. */
const SHORT_LIFE = 60_000;
const MOST_SHORT_LIVES = 4;
const PAUSE = 1000;

/** An icon that is drawn by a program of the system. */
export class ProgramTray implements StatusTray {
  readonly #program: TrayProgram;
  readonly #environment: NodeJS.ProcessEnv;
  readonly #options: TrayOptions;
  /** The last value of each part, by name. A restarted program gets all of them. */
  readonly #parts = new Map<string, string>();
  #icon: TrayImage | undefined;
  /** The actions by the number of their menu entry. */
  #actions: MenuAction["run"][] = [];
  #noticeClicked = () => {};
  #child: ChildProcess | undefined;
  #shortLives = 0;
  #pause: NodeJS.Timeout | undefined;
  #isShown = false;
  #hasStood = false;
  #isDisposed = false;

  constructor(program: TrayProgram, environment: NodeJS.ProcessEnv, options: TrayOptions) {
    this.#program = program;
    this.#environment = environment;
    this.#options = options;
    this.set(options);
    this.#start();
  }

  isShown(): boolean {
    return this.#isShown;
  }

  set({ icon, tooltip, menu }: Parameters<StatusTray["set"]>[0]): void {
    if (menu) {
      const actions: MenuAction["run"][] = [];
      this.#change("menu", entriesOf(menu, actions));
      this.#actions = actions;
    }
    if (tooltip !== undefined) this.#change("tooltip", tooltip);
    if (icon && icon !== this.#icon) this.#change("icon", pictures(icon));
    this.#icon = icon ?? this.#icon;
  }

  notify(notification: Notification, clicked: () => void): void {
    this.#noticeClicked = clicked;
    this.#tell("notice", JSON.stringify(notification));
  }

  dispose(): void {
    this.#isDisposed = true;
    this.#isShown = false;
    clearTimeout(this.#pause);
    this.#child?.stdin?.end();
  }

  #start(): void {
    const started = Date.now();
    const { program, words } = this.#program;
    const child = spawn(program, words, {
      env: this.#environment,
      stdio: ["pipe", "pipe", "inherit"],
      windowsHide: true,
    });
    this.#child = child;
    let problem = "";
    child.on("error", (error) => {
      problem = error.message;
    });
    // The program may end before it has read its input.
    child.stdin.on("error", () => {});
    createInterface({ input: child.stdout }).on("line", (line) => this.#hear(line));
    child.on("close", (code) => {
      this.#isShown = false;
      if (this.#isDisposed) return;
      this.#shortLives = Date.now() - started < SHORT_LIFE ? this.#shortLives + 1 : 0;
      if (this.#shortLives < MOST_SHORT_LIVES) {
        this.#pause = setTimeout(() => this.#start(), PAUSE);
        return;
      }
      const reason = problem || `${program} ended with code ${code}.`;
      console.error("[shell] the tray icon could not be shown:", reason);
      if (this.#hasStood) this.#options.lost?.();
    });
    for (const [name, value] of this.#parts) this.#tell(name, value);
  }

  #hear(line: string): void {
    const [event, ...numbers] = line.split(" ");
    const [x = 0, y = 0, width = 0, height = 0] = numbers.map(Number);
    if (event === "shown") {
      this.#isShown = !this.#isDisposed;
      this.#hasStood = true;
    }
    if (event === "clicked") this.#options.clicked({ x, y, width, height });
    if (event === "chosen") this.#actions[x]?.();
    if (event === "noticed") this.#noticeClicked();
  }

  #change(name: string, value: unknown): void {
    const text = JSON.stringify(value);
    if (text === this.#parts.get(name)) return;
    this.#parts.set(name, text);
    this.#tell(name, text);
  }

  /**
   * Sends one part in plain ASCII, since systems decode other characters differently and may read only half of one.
   */
  #tell(name: string, value: string): void {
    const escaped = value.replace(
      /[\u007f-\uffff]/g,
      (sign) => `\\u${sign.charCodeAt(0).toString(16).padStart(4, "0")}`,
    );
    this.#child?.stdin?.write(`{"${name}":${escaped}}\n`);
  }
}

/** The menu entries for the program. The actions stay in this process. */
function entriesOf(items: MenuItem[], actions: MenuAction["run"][]): Entry[] {
  return items.map((item) => {
    if (item.kind === "separator") return {};
    if (item.kind === "submenu") {
      return { label: item.label, enabled: true, items: entriesOf(item.items, actions) };
    }
    return { label: item.label, enabled: item.enabled !== false, number: actions.push(item.run) - 1 };
  });
}

/** The icon in two colours, for light and dark backgrounds. */
function pictures({ size, scale, alpha, template }: TrayImage): object {
  const side = size * scale;
  const picture = (shade: number) => {
    const pixels = new Uint8Array(side * side * 4).fill(shade);
    alpha.forEach((value, place) => {
      pixels[place * 4 + 3] = value;
    });
    return squarePng(side, pixels).toString("base64");
  };
  return { black: picture(0), white: picture(255), size, template };
}
