import { closeSync, constants, openSync, readSync } from "node:fs";
import type { ReadStream } from "node:tty";
import type { IPty } from "@lydell/node-pty";
import { isRunning } from "../../host/state/running-process.ts";

/**
 * How much undrawn output the page may have: above the first limit it gets no more, below the second it continues. As
 * much again is collected here before the program is paused, so that program and page can both keep working.
 */
const HOLD_ABOVE = 524_288;
const GO_ON_AT = 131_072;
const GATHER_MS = 12;
const LOOK_FOR_END_MS = 50;

interface TerminalEvents {
  /** One letter for each byte that the program has printed. */
  output(bytes: string): void;
  end(result: { exitCode: number; signal?: number }): void;
}

/** A program in a pseudo-terminal, which is paused when it gets too far ahead of the page that draws its output. */
export class Terminal {
  readonly ended: Promise<void>;
  readonly #pty: IPty;
  readonly #tell: TerminalEvents;
  #waiting = "";
  /** The output that the page has received but not drawn, in bytes. */
  #sent = 0;
  #isFull = false;
  #gathering: NodeJS.Timeout | undefined;
  #held: NodeJS.Timeout | undefined;
  /** The program has ended; its remaining output is small and sent at once. */
  #isOver = false;
  #killed = false;

  constructor(pty: IPty, tell: TerminalEvents) {
    this.#pty = pty;
    this.#tell = tell;
    readBytes(pty, (bytes) => {
      // The output of a killed program is not needed.
      if (this.#killed) return;
      this.#waiting += bytes;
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
      // The program has just ended.
    }
  }

  /** Notes that the page has drawn this much output. */
  drawn(length: number): void {
    this.#sent = Math.max(0, this.#sent - length);
    if (!this.#isFull || this.#sent > GO_ON_AT) return;
    this.#isFull = false;
    this.#send();
  }

  kill(): void {
    this.#killed = true;
    this.#waiting = "";
    // The end would not be noticed while output is paused.
    this.#goOn();
    try {
      this.#pty.kill();
    } catch {
      // The program has just ended.
    }
  }

  /** Programs print much output in small pieces: the first is sent at once, the next are collected. */
  #send(): void {
    clearTimeout(this.#gathering);
    this.#gathering = undefined;
    const bytes = this.#waiting;
    if (bytes === "" || (this.#isFull && !this.#isOver)) return;
    this.#waiting = "";
    this.#sent += bytes.length;
    this.#isFull = this.#sent > HOLD_ABOVE;
    this.#tell.output(bytes);
    this.#goOn();
    this.#gathering = setTimeout(() => this.#send(), GATHER_MS);
  }

  #hold(): void {
    if (this.#held || this.#isOver) return;
    this.#pty.pause();
    // After a program's end the system soon discards unread output, and only then reports the end.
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
 * Passes the output on with one letter for each byte. A single sign beyond Latin letters, such as a tick, would make the
 * whole text twice as large and much slower to send; the page's terminal reads bytes anyway.
 */
function readBytes(pty: IPty, take: (bytes: string) => void): void {
  if (process.platform === "win32") {
    pty.onData((text) => take(Buffer.from(text).toString("latin1")));
    return;
  }
  (pty as IPty & { setEncoding(encoding: string): void }).setEncoding("latin1");
  pty.onData(take);
  readBeforeClosing(pty, take);
}

/** Shortly after its program's end a pseudo-terminal is closed, also when a busy machine has not let us read all. */
function readBeforeClosing(pty: IPty, take: (bytes: string) => void): void {
  const { _socket: socket, fd } = pty as IPty & { _socket: ReadStream; fd: number };
  const close = socket.destroy;
  socket.destroy = (reason) => {
    socket.destroy = close;
    // What has been read already comes as usual.
    while (socket.read() !== null);
    // The system keeps no more than this. Programs that were left in the background may still print without end.
    const bytes = Buffer.alloc(65_536);
    let read = 0;
    try {
      for (let length = 1; length > 0 && read < bytes.length; read += length) {
        length = readSync(fd, bytes, read, bytes.length - read, null);
        take(bytes.toString("latin1", read, read + length));
      }
    } catch {
      // Nothing is left.
    }
    return socket.destroy(reason);
  };
}

/**
 * When the last program leaves a pseudo-terminal, Node.js treats it as closed and loses what it has not read. So this
 * process keeps it open until everything has been read.
 */
function keepOpen(pty: IPty): () => void {
  const { ptsName } = pty as { ptsName?: string };
  if (!ptsName) return () => {};
  const end = openSync(ptsName, constants.O_RDWR | constants.O_NOCTTY);
  return () => closeSync(end);
}
