import type { Protocol } from "devtools-protocol";
import { Frame } from "../frame/frame.ts";
import { PATIENCE, pause, TookTooLong } from "../waiting.ts";
import { type Engine, NoFramePages } from "./engine.ts";
import { HOME } from "./frame-app.ts";

interface KeeperEvents {
  /** A window with an empty frame page has opened. */
  frame(frame: Frame): Promise<void>;
  /** The browser has ended unexpectedly. */
  lost(): void;
  /** A new browser is running. */
  returned(): void;
  /** No new browser could be started. */
  gaveUp(): void;
}

/** A browser that repeatedly ends this soon after its start is not started again. */
const SHORT_LIFE = 10_000;
const MOST_SHORT_LIVES = 3;
const START_AGAIN_AFTER = 2000;

/**
 * Now and then a window hangs, and the next one opens. On a busy computer every window may take this long, so only the
 * first attempt is given up so soon.
 */
const HANGS_AFTER = 10_000;
/** Where the browser's start has taken long, the window may take this many times as long. */
const STARTS_PER_WINDOW = 10;

/** Keeps a browser running until `end`, and opens its windows. */
export class BrowserKeeper {
  readonly #start: (plain: boolean) => Promise<Engine>;
  readonly #events: KeeperEvents;
  /** Settles once the first window exists. It is still empty, and used for the first request for a window. */
  readonly started: Promise<void>;
  /** Address of the workbench's document. */
  home = HOME;
  #engine: Promise<Engine>;
  #ready: Frame | undefined;
  #plain = false;
  #shortLives = 0;
  #ending = false;

  constructor(start: (plain: boolean) => Promise<Engine>, events: KeeperEvents) {
    this.#start = start;
    this.#events = events;
    this.#engine = this.#startWithWindow();
    this.started = this.#engine.then((engine) => {
      this.home = engine.home;
      this.#watch(engine);
    });
  }

  async openFrame(bounds?: Protocol.Browser.Bounds): Promise<Frame> {
    const engine = await this.#engine;
    const ready = this.#ready;
    this.#ready = undefined;
    if (ready) return ready;
    return this.#open(engine, HANGS_AFTER, bounds).catch(() => this.#open(engine, PATIENCE, bounds));
  }

  /** Ends a browser that no longer opens windows. Another one takes its place. */
  replace(): void {
    void this.#engine.then(
      (engine) => engine.kill(),
      () => {},
    );
  }

  async end(): Promise<void> {
    if (this.#ending) return;
    this.#ending = true;
    const engine = await this.#engine.catch(() => undefined);
    await engine?.close();
  }

  async #startWithWindow(): Promise<Engine> {
    for (let attempt = 1; ; attempt++) {
      const began = Date.now();
      const engine = await this.#start(this.#plain).catch(async (error) => {
        if (error instanceof TookTooLong) throw error;
        // The browser of an application that ended a moment ago may still be closing. Until then, a new one hands over to
        // it and ends.
        await pause(START_AGAIN_AFTER);
        return this.#start(this.#plain);
      });
      const slowest = Math.max(HANGS_AFTER, STARTS_PER_WINDOW * (Date.now() - began));
      try {
        const frame = await this.#open(engine, attempt > 1 ? PATIENCE : Math.min(slowest, PATIENCE));
        this.#ready = frame;
        frame.on("gone", () => {
          if (this.#ready === frame) this.#ready = undefined;
        });
        return engine;
      } catch (error) {
        engine.kill();
        await engine.ended;
        if (error instanceof NoFramePages && !this.#plain) this.#plain = true;
        else if (attempt > 1) throw error;
      }
    }
  }

  async #startAfter(engine: Engine, life: number): Promise<Engine> {
    await engine.ended;
    // Agents end a project's browsers by name, again and again, and this one with them.
    const hasFailed = life < SHORT_LIFE && !engine.wasStopped();
    this.#shortLives = hasFailed ? this.#shortLives + 1 : 0;
    if (this.#shortLives === MOST_SHORT_LIVES) throw new Error("The browser keeps ending.");
    return this.#startAgain();
  }

  /** What has ended the browser, such as a lack of memory, may prevent the next start too. */
  async #startAgain(): Promise<Engine> {
    for (let attempt = 1; ; attempt++) {
      try {
        return await this.#start(this.#plain);
      } catch (error) {
        if (attempt === MOST_SHORT_LIVES) throw error;
        await pause(START_AGAIN_AFTER);
        if (this.#ending) throw error;
      }
    }
  }

  async #open(engine: Engine, limit: number, bounds?: Protocol.Browser.Bounds): Promise<Frame> {
    const frame = await Frame.open(engine, limit, bounds);
    await this.#events.frame(frame);
    return frame;
  }

  async #watch(engine: Engine): Promise<void> {
    const started = Date.now();
    await engine.connection.closed;
    if (this.#ending) return;
    this.#ready = undefined;
    // Requests for a window now wait for the next browser.
    this.#engine = this.#startAfter(engine, Date.now() - started);
    this.#engine.catch(() => {});
    this.#events.lost();
    try {
      this.#watch(await this.#engine);
      this.#events.returned();
    } catch (error) {
      console.error("[shell] the browser went away and could not be started again:", error);
      this.#events.gaveUp();
    }
  }
}
