import { type ChildProcess, execFileSync, spawn } from "node:child_process";
import { once } from "node:events";
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join, resolve } from "node:path";
import type { Locator, Page } from "playwright-core";
import { type Gateway, startGateway } from "../../../stand-ins/gateway/gateway.ts";
import { type DrivenPage, driveWorkbench } from "../../shell/testing.ts";

/** A card ignores clicks and keys in its first moment. */
const DEAF_MS = 450;

interface StartOptions {
  environment?: Record<string, string>;
  /** The command that is started instead of the built application. */
  program?: string[];
}

const BUILT = [process.execPath, resolve("dist/desktop/main.js")];

/**
 * The application as `npm start` runs it, in a process of its own, without a visible window, and with the practice
 * agent and a state of its own.
 */
export class RunningWorkbench {
  /** A folder with Git and one commit; new sessions begin in it. */
  readonly project: string;
  readonly gateway: Gateway;
  /** Holds all that the host keeps. */
  readonly store: string;
  readonly #folder: string;
  readonly #command: string[];
  readonly #environment: Record<string, string>;
  #program: ChildProcess | undefined;
  #driven: DrivenPage | undefined;

  static async start({ environment = {}, program = BUILT }: StartOptions = {}) {
    const gateway = await startGateway();
    const folder = mkdtempSync(join(tmpdir(), "workbench-"));
    const workbench = new RunningWorkbench(folder, gateway, program, {
      VORQ_OMP_BIN: resolve("dist/stand-ins/omp"),
      ...environment,
    });
    workbench.#write("settings.json", { baseUrl: gateway.baseUrl, apiKey: "practice" });
    workbench.#write("recent-dirs.json", [workbench.project]);
    await workbench.open();
    return workbench;
  }

  private constructor(
    folder: string,
    gateway: Gateway,
    command: string[],
    environment: Record<string, string>,
  ) {
    this.#folder = folder;
    this.#command = command;
    this.gateway = gateway;
    this.store = join(folder, "store");
    this.#environment = {
      HOME: folder,
      VORQ_STORE_ROOT: this.store,
      VORQ_USER_DATA: join(folder, "user"),
      VORQ_HEADLESS: "1",
      VORQ_TESTING: "1",
      TERM: "xterm",
      ...environment,
    };
    this.project = createProject(join(folder, "loja"));
    mkdirSync(this.store, { mode: 0o700 });
  }

  get page(): Page {
    if (!this.#driven) throw new Error("The workbench is not open.");
    return this.#driven.page;
  }

  async open(): Promise<void> {
    const [file = "", ...words] = this.#command;
    const program = spawn(file, words, {
      env: { ...process.env, ...this.#environment },
      stdio: ["ignore", "pipe", "pipe"],
    });
    this.#program = program;
    // If the test process ends early, the application must not go on; its browser ends with it.
    const kill = () => program.kill("SIGKILL");
    process.once("exit", kill);
    program.once("exit", () => process.off("exit", kill));
    let said = "";
    for (const stream of [program.stdout, program.stderr]) {
      stream.on("data", (text) => {
        said += text;
      });
    }
    try {
      await this.drive();
    } catch (error) {
      throw new Error(`The workbench did not open.\n${said}`, { cause: error });
    }
  }

  /** Connects to the page again after the application has opened another window. */
  async drive(): Promise<void> {
    await this.#driven?.close();
    this.#driven = await driveWorkbench(join(this.#folder, "user"));
  }

  /** SIGTERM quits as the menu does; SIGKILL leaves no time for anything. */
  async end(signal: "SIGTERM" | "SIGKILL" = "SIGTERM"): Promise<void> {
    const program = this.#program;
    this.#program = undefined;
    await this.#driven?.close();
    this.#driven = undefined;
    if (!program || program.exitCode !== null || program.signalCode !== null) return;
    program.kill(signal);
    await once(program, "exit");
  }

  /** Waits until the application ends by itself. */
  async ended(): Promise<void> {
    if (this.#program?.exitCode === null) await once(this.#program, "exit");
  }

  /** Begins a session in the project with its first request. */
  async begin(request: string): Promise<void> {
    await this.page.keyboard.press("Control+n");
    await this.page.getByRole("radio", { name: /loja/, checked: true }).waitFor();
    await this.write(request);
  }

  /**
   * Writes into the console, which has the focus unless something else was clicked. The text comes at once, since a
   * thousand pressed keys cost as much as a start of the application.
   */
  async write(text: string): Promise<void> {
    await this.page.keyboard.insertText(text);
    await this.page.keyboard.press("Enter");
  }

  /** What the page has kept so far, in one text. */
  kept(): string {
    const folder = join(this.store, "windows");
    return readdirSync(folder)
      .map((name) => readFileSync(join(folder, name), "utf8"))
      .join("");
  }

  get timeline(): Locator {
    return this.page.getByRole("region", { name: "Conversa" });
  }

  /** Waits until the conversation shows this text. */
  async read(text: string | RegExp): Promise<void> {
    await this.timeline.getByText(text).first().waitFor();
  }

  /** A card by its heading, once it takes clicks. */
  async card(name: RegExp): Promise<Locator> {
    const card = this.page.getByRole("group", { name });
    await card.waitFor();
    await this.page.waitForTimeout(DEAF_MS);
    return card;
  }

  async consent(): Promise<void> {
    await (await this.card(/Executar/)).getByRole("button", { name: "Permitir uma vez" }).click();
  }

  /** Asks for a command that runs until it is released, and consents to it. */
  async runUntil(name: string): Promise<void> {
    await this.write(untilReleased(name));
    await this.consent();
    await this.read("Executando");
  }

  release(name: string): void {
    writeFileSync(join(this.project, name), "");
  }

  async close(): Promise<void> {
    await this.end();
    await this.gateway.close();
    rmSync(this.#folder, { recursive: true, force: true, maxRetries: 5 });
    const { complaints } = this.gateway;
    if (complaints.length > 0) throw new Error(`The gateway complained:\n${complaints.join("\n")}`);
  }

  #write(name: string, value: unknown): void {
    writeFileSync(join(this.store, name), JSON.stringify(value), { mode: 0o600 });
  }
}

/** The request for a command that runs until `release` gets the same name. */
export const untilReleased = (name: string) => `rode \`until [ -e ${name} ]; do sleep 0.1; done\``;

function createProject(folder: string): string {
  mkdirSync(folder);
  writeFileSync(join(folder, "preco.txt"), "Preço: 10\n");
  const git = (...words: string[]) =>
    execFileSync("git", ["-c", "user.name=Ana", "-c", "user.email=ana@example.com", ...words], {
      cwd: folder,
      stdio: "ignore",
    });
  git("init", "-b", "main");
  git("add", ".");
  git("commit", "-m", "Primeira versão");
  return folder;
}
