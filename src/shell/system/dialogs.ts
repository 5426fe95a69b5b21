import { existsSync, statSync } from "node:fs";
import { homedir } from "node:os";
import { dirname, extname, isAbsolute, join } from "node:path";
import type { Dialogs, ShellWindow } from "../contract.ts";
import type { OverlaysOf } from "../menus/shell-menus.ts";
import { type Picker, pickersOf, pickPath } from "./file-pickers.ts";
import { runProgram } from "./programs.ts";

interface DialogOptions {
  overlaysOf: OverlaysOf;
  /** Where a question that belongs to no window is drawn. */
  frontWindow(): ShellWindow | undefined;
  dark(): boolean;
  portuguese(): boolean;
  environment: NodeJS.ProcessEnv;
  /** Nobody could see a dialog of the system. */
  headless: boolean;
  ending: AbortSignal;
}

/** The system's own dialogs for folders and files; where it has none, and for messages, the window draws them. */
export class ShellDialogs implements Dialogs {
  readonly #options: DialogOptions;
  readonly #pickers: Picker[];

  constructor(options: DialogOptions) {
    this.#options = options;
    this.#pickers = options.headless ? [] : pickersOf(process.platform);
  }

  async openFolder(question: {
    title: string;
    message?: string;
    button?: string;
  }): Promise<string | undefined> {
    const picked = await this.#pick((picker) => picker.folder(question));
    if (picked !== undefined) return picked ?? undefined;
    const { title, message = "", button = this.#say("Abrir", "Open") } = question;
    const missing = this.#say("Esta pasta não existe.", "This folder does not exist.");
    return this.#askPath(title, message, homedir(), button, (path) => (isFolder(path) ? "" : missing));
  }

  async saveFile(question: {
    title: string;
    name: string;
    extension?: string;
    over?: ShellWindow;
  }): Promise<string | undefined> {
    const { title, name, extension, over } = question;
    const start = isAbsolute(name) ? name : join(homedir(), name);
    const known = { title, path: start, ...(extension && { extension }) };
    const picked = await this.#pick((picker) => picker.file(known));
    if (picked === null) return undefined;
    if (picked === undefined) {
      const missing = this.#say(
        "A pasta deste arquivo não existe.",
        "The folder of this file does not exist.",
      );
      const taken = this.#say("Este arquivo já existe.", "This file already exists.");
      const check = (path: string) => (!isFolder(dirname(path)) ? missing : existsSync(path) ? taken : "");
      return this.#askPath(title, "", start, this.#say("Salvar", "Save"), check, over);
    }
    if (!extension || extname(picked)) return picked;
    // The dialog asked about the name without its ending; another file may bear the whole one.
    const whole = `${picked}.${extension}`;
    return existsSync(whole) ? this.saveFile({ ...question, name: whole }) : whole;
  }

  async message({ title, text, over }: { title: string; text: string; over?: ShellWindow }): Promise<void> {
    const answer = await this.#ask({ title, text, accept: "OK" }, over);
    if (answer === undefined) console.error(`[shell] ${title}: ${text}`);
  }

  #pick(words: (picker: Picker) => string[]): Promise<string | null | undefined> {
    const { portuguese, ending } = this.#options;
    const environment = { ...this.#options.environment, LANGUAGE: portuguese() ? "pt_BR" : "en" };
    return pickPath(this.#pickers, (program, all) => runProgram(program, all, environment, ending), words);
  }

  async #askPath(
    title: string,
    message: string,
    first: string,
    accept: string,
    problemOf: (path: string) => string,
    over?: ShellWindow,
  ): Promise<string | undefined> {
    let field = first;
    let text = message;
    for (;;) {
      const answer = await this.#ask(
        { title, text, field, accept, cancel: this.#say("Cancelar", "Cancel") },
        over,
      );
      if (!answer) return undefined;
      const path = answer.trim().replace(/^~(?=$|[\\/])/, homedir());
      const problem = isAbsolute(path)
        ? problemOf(path)
        : this.#say("Digite o caminho inteiro.", "Type the full path.");
      if (!problem) return path;
      field = answer;
      text = problem;
    }
  }

  /** Null when cancelled, nothing when there is no window to ask in. */
  async #ask(
    question: Parameters<NonNullable<ReturnType<OverlaysOf>>["ask"]>[0],
    over?: ShellWindow,
  ): Promise<string | null | undefined> {
    const { overlaysOf, frontWindow, dark } = this.#options;
    const overlays = overlaysOf(over) ?? overlaysOf(frontWindow());
    return overlays?.ask(question, dark()).catch(() => null);
  }

  #say(portuguese: string, english: string): string {
    return this.#options.portuguese() ? portuguese : english;
  }
}

const isFolder = (path: string) => existsSync(path) && statSync(path).isDirectory();
