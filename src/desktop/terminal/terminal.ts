import { closeSync, constants, openSync } from "node:fs";
import { setTimeout as pause } from "node:timers/promises";
import type { IPty } from "@lydell/node-pty";

/** Output that the page has yet to draw: above the first the program is held, at the second it goes on. */
const HOLD_ABOVE = 524_288;
const GO_ON_AT = 131_072;
const GATHER_MS = 12;
const LOOK_FOR_END_MS = 50;

interface TerminalEvents {
  /** Awaited before the next. */
  output(text: string): unknown;
  end(result: { exitCode: number; signal?: number }): void;
}

/** A program in a pseudo-terminal, never further ahead of whoever draws its output than they can follow. */
export class Terminal {
  readonly ended: Promise<void>;
  readonly #pty: IPty;
  readonly #tell: TerminalEvents;
  #waiting = "";
  /** What the page has got and not yet drawn, in UTF-16 units. */
  #sent = 0;
  #sending: Promise<void> | undefined;
  #held: NodeJS.Timeout | undefined;
  /** The program has ended: what it left behind is little, and follows at once. */
  #isOver = false;
  #killed = false;

  constructor(pty: IPty, tell: TerminalEvents) {
    this.#pty = pty;
    this.#tell = tell;
    pty.onData((text) => {
      // Nobody reads what still comes, however much it is.
      if (this.#killed) return;
      this.#waiting += text;
      if (this.#sent + this.#waiting.length > HOLD_ABOVE) this.#hold();
      this.#forward();
    });
    const release = keepOpen(pty);
    this.ended = new Promise((resolve) => {
      pty.onExit(async (result) => {
        release();
        this.#end();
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
    this.#sent = Math.max(0, this.#sent - length);
    if (this.#sent + this.#waiting.length <= GO_ON_AT) this.#goOn();
  }

  kill(): void {
    this.#killed = true;
    this.#waiting = "";
    // Held output would keep its end from being noticed.
    this.#goOn();
    try {
      this.#pty.kill();
    } catch {
      // It has just ended.
    }
  }

  /** A program that prints much does so in small pieces: the first goes at once, the others wait for company. */
  #forward(): void {
    if (this.#sending || this.#waiting === "") return;
    const send = async () => {
      while (this.#waiting !== "") {
        const text = this.#waiting;
        this.#waiting = "";
        this.#sent += text.length;
        await Promise.all([this.#tell.output(text), pause(GATHER_MS)]);
      }
      this.#sending = undefined;
    };
    this.#sending = send();
  }

  #hold(): void {
    if (this.#held || this.#isOver) return;
    this.#pty.pause();
    // Soon after a program's end its unread output is thrown away, and the end itself is told only then.
    this.#held = setInterval(() => isRunning(this.pid) || this.#end(), LOOK_FOR_END_MS);
  }

  #goOn(): void {
    if (!this.#held) return;
    clearInterval(this.#held);
    this.#held = undefined;
    this.#pty.resume();
  }

  #end(): void {
    this.#isOver = true;
    this.#goOn();
  }
}

/**
 * When the last program leaves a pseudo-terminal, Node.js takes it for closed, and what it has not read by then is lost.
 * So this process stays in it too, until everything has been read.
 */
function keepOpen(pty: IPty): () => void {
  const { ptsName } = pty as { ptsName?: string };
  if (!ptsName) return () => {};
  const end = openSync(ptsName, constants.O_RDWR | constants.O_NOCTTY);
  return () => closeSync(end);
}

function isRunning(pid: number): boolean {
  try {
    process.kill(pid, 0);
    return true;
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === "EPERM";
  }
}
