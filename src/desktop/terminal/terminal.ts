import { closeSync, constants, openSync } from "node:fs";
import type { IPty } from "@lydell/node-pty";
import { isRunning } from "../../host/state/running-process.ts";

/**
 * Output that the page has yet to draw: above the first it gets no more, at the second it goes on. Meanwhile as much
 * again gathers here before the program is held, so that nobody stands still while the other works.
 */
const HOLD_ABOVE = 524_288;
const GO_ON_AT = 131_072;
const GATHER_MS = 12;
const LOOK_FOR_END_MS = 50;

interface TerminalEvents {
  output(text: string): void;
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
  #isFull = false;
  #gathering: NodeJS.Timeout | undefined;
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
      if (this.#waiting.length > HOLD_ABOVE) this.#hold();
      if (!this.#gathering) this.#send();
    });
    const release = keepOpen(pty);
    this.ended = new Promise((resolve) => {
      pty.onExit((result) => {
        release();
        this.#isOver = true;
        this.#goOn();
        this.#send();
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
    if (!this.#isFull || this.#sent > GO_ON_AT) return;
    this.#isFull = false;
    this.#send();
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
  #send(): void {
    clearTimeout(this.#gathering);
    this.#gathering = undefined;
    const text = this.#waiting;
    if (text === "" || (this.#isFull && !this.#isOver)) return;
    this.#waiting = "";
    this.#sent += text.length;
    this.#isFull = this.#sent > HOLD_ABOVE;
    this.#tell.output(text);
    this.#goOn();
    this.#gathering = setTimeout(() => this.#send(), GATHER_MS);
  }

  #hold(): void {
    if (this.#held || this.#isOver) return;
    this.#pty.pause();
    // Soon after a program's end its unread output is thrown away, and the end itself is told only then.
    this.#held = setInterval(() => {
      if (isRunning(this.pid)) return;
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
