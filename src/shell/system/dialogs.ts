import { existsSync, statSync } from "node:fs";
import { homedir } from "node:os";
import { dirname, extname, isAbsolute, join } from "node:path";
import type { Dialogs, ShellWindow } from "../contract.ts";
import type { OverlaysOf } from "../menus/shell-menus.ts";
import { type Picker, pickersOf, pickPath } from "./file-pickers.ts";
import { runProgram } from "./programs.ts";

interface DialogOptions {
  overlaysOf: OverlaysOf;
  /** The window that shows questions which belong to no window. */
  frontWindow(): ShellWindow | undefined;
  dark(): boolean;
  portuguese(): boolean;
  environment: NodeJS.ProcessEnv;
  /** Whether the desktop itself shows the browser's file dialogs. */
  hasPortal(): Promise<boolean>;
  /** Without a screen, the system's dialogs would be invisible. */
  headless: boolean;
  ending: AbortSignal;
}

/**
 * Uses the system's dialogs for folders and files. Messages, and all dialogs on systems without their own, are drawn
 * in the window.
 */
export class ShellDialogs implements Dialogs {
  readonly #options: DialogOptions;
  readonly #pickers: Picker[];
  /** Closes the open folder or file dialog. */
  #opening = new AbortController();
  /** The folder of the last files that were chosen. */
  #filesFolder = homedir();

  constructor(options: DialogOptions) {
    this.#options = options;
    this.#pickers = options.headless ? [] : pickersOf(process.platform);
  }

  async openFolder(question: {
    title: string;
    message?: string;
    button?: string;
  }): Promise<string | undefined> {
    const picked = await this.#pick((picker) => picker.folder(question), this.#replaceOpening());
    if (picked !== undefined) return picked ?? undefined;
    const { title, message = "", button = this.#say("Abrir", "Open") } = question;
    const missing = this.#say("Esta pasta não existe.", "This folder does not exist.");
    return this.#askPath(title, message, homedir(), button, (path) => (isFolder(path) ? "" : missing));
  }

  /**
   * Chooses files for a page; none when the user cancels, undefined when the browser's own dialog is to be used. Without
   * a portal, that one takes Enter and a double-click on a file for a cancel.
   */
  async openFiles(several: boolean): Promise<string[] | undefined> {
    if (!this.#pickers.some(({ files }) => files) || (await this.#options.hasPortal())) return undefined;
    const question = { title: this.#say("Abrir", "Open"), folder: this.#filesFolder, several };
    const picked = await this.#pick((picker) => picker.files?.(question) ?? [], this.#replaceOpening());
    // A name may have line ends too, but each path begins with a slash.
    const paths = picked?.split(/\n(?=\/)/);
    if (paths?.[0]) this.#filesFolder = dirname(paths[0]);
    return picked === null ? [] : paths;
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
    // The dialog checked the name without its extension, so check whether the complete name exists.
    const whole = `${picked}.${extension}`;
    return existsSync(whole) ? this.saveFile({ ...question, name: whole }) : whole;
  }

  async message({ title, text, over }: { title: string; text: string; over?: ShellWindow }): Promise<void> {
    const answer = await this.#ask({ title, text, accept: "OK" }, over);
    if (answer === undefined) console.error(`[shell] ${title}: ${text}`);
  }

  /** An earlier dialog may be hidden behind the window, so it is replaced. */
  #replaceOpening(): AbortSignal {
    this.#opening.abort();
    this.#opening = new AbortController();
    return this.#opening.signal;
  }

  async #pick(
    words: (picker: Picker) => string[],
    replaced?: AbortSignal,
  ): Promise<string | null | undefined> {
    const { portuguese, ending } = this.#options;
    const environment = { ...this.#options.environment, LANGUAGE: portuguese() ? "pt_BR" : "en" };
    const end = AbortSignal.any([ending, ...(replaced ? [replaced] : [])]);
    const run = (program: string, all: string[]) => runProgram(program, all, environment, end);
    const picked = await pickPath(this.#pickers, run, words);
    return end.aborted && this.#pickers.length > 0 ? null : picked;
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

  /** Null when cancelled; undefined when there is no window to ask in. */
  async #ask(
    question: Parameters<NonNullable<ReturnType<OverlaysOf>>["ask"]>[0],
    over?: ShellWindow,
  ): Promise<string | null | false | undefined> {
    const { overlaysOf, frontWindow, dark } = this.#options;
    const overlays = overlaysOf(over) ?? overlaysOf(frontWindow());
    return overlays?.ask(question, dark()).catch(() => null);
  }

  #say(portuguese: string, english: string): string {
    return this.#options.portuguese() ? portuguese : english;
  }
}

const isFolder = (path: string) => existsSync(path) && statSync(path).isDirectory();
