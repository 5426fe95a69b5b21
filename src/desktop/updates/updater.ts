import { unlessAborted } from "../../host/waiting/unless-aborted.ts";
import type { UpdateState } from "../../shared/protocol/updates.ts";
import { UpdateLocationError } from "./install-location.ts";
import type { PreparedUpdate } from "./installer.ts";
import type { AvailableRelease } from "./release/release-manifest.ts";

const CHECK_EVERY_MS = 60 * 60_000;
const CHECK_ON_FOCUS_AFTER_MS = 15 * 60_000;

interface DownloadedUpdate {
  path: string;
  folder: string;
  cleanUp(): Promise<void>;
}

/** The steps of an update, which others carry out. */
export interface UpdateWork {
  check(signal: AbortSignal): Promise<AvailableRelease | null>;
  download(
    release: AvailableRelease,
    onProgress: (percent: number) => void,
    signal: AbortSignal,
  ): Promise<DownloadedUpdate>;
  prepare(release: AvailableRelease, download: DownloadedUpdate): Promise<PreparedUpdate>;
  /** Settles when nothing runs that would keep the application from ending. */
  idle(): Promise<unknown>;
  /** Whether the person gives up the text that would be lost, if there is any. */
  mayQuit(): Promise<boolean>;
  quit(): void;
  onChange(state: UpdateState): void;
}

type Change = Omit<UpdateState, "revision">;

const IDLE: Change = { status: "idle", version: null, progress: null, error: null };

/** Looks for newer versions now and then, and installs one when the person asks for it. */
export class Updater {
  readonly #work: UpdateWork;
  readonly #life = new AbortController();
  #state: UpdateState = { revision: 0, ...IDLE };
  #release: AvailableRelease | null = null;
  #checking: Promise<void> | undefined;
  #installing = false;
  #timer: NodeJS.Timeout | undefined;
  #checkedAt = Number.NEGATIVE_INFINITY;

  constructor(work: UpdateWork) {
    this.#work = work;
  }

  get state(): UpdateState {
    return { ...this.#state };
  }

  start(): void {
    this.#timer ??= setInterval(() => void this.check(), CHECK_EVERY_MS).unref();
    void this.check();
  }

  /** Called when the person comes back to the application. */
  activated(): void {
    if (Date.now() - this.#checkedAt >= CHECK_ON_FOCUS_AFTER_MS) void this.check();
  }

  async check(): Promise<void> {
    if (this.#isOver || this.#installing) return;
    this.#checking ??= this.#look().finally(() => {
      this.#checking = undefined;
    });
    await this.#checking;
  }

  /** Answers at once; `onChange` tells how it goes on. */
  install(): UpdateState {
    const release = this.#release;
    if (!this.#isOver && !this.#installing && release) {
      this.#installing = true;
      this.#change({ ...IDLE, status: "downloading", version: release.version, progress: 0 });
      void this.#install(release).finally(() => {
        this.#installing = false;
      });
    }
    return this.state;
  }

  dispose(): void {
    clearInterval(this.#timer);
    this.#life.abort();
  }

  get #isOver(): boolean {
    return this.#life.signal.aborted;
  }

  async #look(): Promise<void> {
    this.#checkedAt = Date.now();
    try {
      const release = await this.#work.check(this.#life.signal);
      if (this.#isOver || this.#installing) return;
      const isNews = release?.version !== this.#release?.version;
      this.#release = release;
      if (!isNews) return;
      this.#change(release ? { ...IDLE, status: "available", version: release.version } : IDLE);
    } catch (error) {
      if (!this.#isOver) report(error);
    }
  }

  async #install(release: AvailableRelease): Promise<void> {
    const { version } = release;
    let stage: "download" | "install" = "download";
    let download: DownloadedUpdate | undefined;
    let update: PreparedUpdate | undefined;
    try {
      // Let the caller first get the answer that the installation has begun.
      await undefined;
      download = await this.#work.download(release, (percent) => this.#progress(percent), this.#life.signal);
      this.#life.signal.throwIfAborted();
      stage = "install";
      this.#change({ ...IDLE, status: "installing", version, progress: 100 });
      update = await this.#work.prepare(release, download);
      // Now, while the window is there: the installer waits only two minutes for the application to end.
      await unlessAborted(this.#work.idle(), this.#life.signal);
      // The question also ends with its window, when the application is being ended.
      if (await unlessAborted(this.#work.mayQuit(), this.#life.signal)) {
        await update.launch();
        this.#work.quit();
        return;
      }
      this.#change({ ...IDLE, status: "available", version });
    } catch (error) {
      if (!this.#isOver) {
        report(error);
        const kind = error instanceof UpdateLocationError ? "location" : stage;
        this.#change({ ...IDLE, status: "error", version, error: kind });
      }
    }
    await update?.cleanUp().catch(report);
    await download?.cleanUp().catch(report);
  }

  /** The progress shown never goes back. */
  #progress(percent: number): void {
    const progress = Math.min(100, Math.trunc(percent));
    if (progress > (this.#state.progress ?? 0)) this.#change({ ...this.#state, progress });
  }

  #change(change: Change): void {
    if (this.#isOver) return;
    this.#state = { ...change, revision: this.#state.revision + 1 };
    this.#work.onChange(this.state);
  }
}

const report = (error: unknown) => console.error("[desktop] update failed:", error);
