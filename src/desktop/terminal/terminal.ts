import { setTimeout as pause } from "node:timers/promises";
import type { IPty } from "@lydell/node-pty";

/** Output that the page has yet to draw: above the first the program is held, at the second it goes on. */
const HOLD_ABOVE = 524_288;
const GO_ON_AT = 131_072;
const GATHER_MS = 8;
const LOOK_FOR_END_MS = 50;

interface TerminalEvents {
  output(text: string): unknown;
  end(result: { exitCode: number; signal?: number }): void;
}

/** A program in a pseudo-terminal, never further ahead of whoever draws its output than they can follow. */
export class Terminal {
  readonly ended: Promise<void>;
  readonly #pty: IPty;
  readonly #tell: TerminalEvents;
  #waiting = "";
  #sending: Promise<void> | undefined;
  /** In UTF-16 units. */
  #unread = 0;
  #held: NodeJS.Timeout | undefined;
  #isOver = false;
  #killed = false;

  constructor(pty: IPty, tell: TerminalEvents) {
    this.#pty = pty;
    this.#tell = tell;
    pty.onData((text) => this.#take(text));
    this.ended = new Promise((resolve) => {
      pty.onExit(async (result) => {
        this.#goOn();
        await this.#sending;
        tell.end(result);
        resolve();
      });
    });
  }

  get pid(): number {
    return this.#pty.pid;
  }

  write(text: string): void {
    this.#pty.write(text);
  }

  resize(columns: number, rows: number): void {
    try {
      this.#pty.resize(columns, rows);
    } catch {
      // It has just ended.
    }
  }

  /** So much output has been drawn. */
  drawn(length: number): void {
    this.#unread = Math.max(0, this.#unread - length);
    if (this.#unread <= GO_ON_AT) this.#goOn();
  }

  kill(): void {
    this.#killed = true;
    // Held output would keep its end from being noticed.
    this.#goOn();
    try {
      this.#pty.kill();
    } catch {
      // It has just ended.
    }
  }

  #take(text: string): void {
    // Nobody reads what still comes, however much it is.
    if (this.#killed) return;
    this.#waiting += text;
    this.#unread += text.length;
    if (this.#unread > HOLD_ABOVE && !this.#isOver) this.#hold();
    this.#sending ??= this.#send();
  }

  /** A program that prints much does so in small pieces: all but the first go together, several at a time. */
  async #send(): Promise<void> {
    while (this.#waiting !== "") {
      const text = this.#waiting;
      this.#waiting = "";
      await Promise.all([this.#tell.output(text), pause(GATHER_MS)]);
    }
    this.#sending = undefined;
  }

  #hold(): void {
    if (this.#held) return;
    this.#pty.pause();
    this.#held = setInterval(() => {
      if (isRunning(this.pid)) return;
      // What it left behind is little, and would soon be thrown away unread.
      this.#isOver = true;
      this.#goOn();
    }, LOOK_FOR_END_MS);
  }

  #goOn(): void {
    if (!this.#held) return;
    clearInterval(this.#held);
    this.#held = undefined;
    this.#pty.resume();
  }
}

function isRunning(pid: number): boolean {
  try {
    process.kill(pid, 0);
    return true;
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === "EPERM";
  }
}
