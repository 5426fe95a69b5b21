/*
 * Keeps the window's terminals and connects each screen to a program that the host runs. Adding a
 * terminal creates its screen; showing it for the first time gives it a size and starts the
 * program. From then on typing and size changes go to the host under the program's id, and output
 * and exits come back by that id. Because starting is asynchronous, both directions are buffered
 * until the id is known.
 */
import { effect, type Signal, signal } from "@preact/signals";
import { TERMINAL_LIMIT, type TerminalSpawned } from "../../../shared/protocol/page-bridge-api.ts";
import type { Host } from "../../host/bridge.ts";
import { onePer } from "../../store/one-per.ts";
import { folderName } from "../../words/folders.ts";
import { createScreen, type Screen, type Size } from "./screen.ts";

export interface TerminalEnd {
  exitCode: number;
  signal?: number;
}

export interface OpenTerminal {
  /** The folder that the terminal was opened for. */
  readonly folder: string;
  /** Distinguishes the terminals of one folder. */
  readonly number: number;
  readonly screen: Screen;
  /** Null until the host has started the program. */
  readonly program: Signal<TerminalSpawned | null>;
  /**
   * Null while the program starts or runs, "refused" when the host did not start it, otherwise how
   * it exited. A retry sets it back to null.
   */
  readonly end: Signal<TerminalEnd | "refused" | null>;
  /** What the person typed before the program had started. */
  typed: string;
}

/** The terminals of this window. They keep running when the panel closes. */
export interface Terminals {
  readonly list: Signal<readonly OpenTerminal[]>;
  readonly current: Signal<OpenTerminal | null>;
  add(folder: string): void;
  /** Shows the terminal in this element. Its program starts only now, since it needs to know the terminal's size. */
  show(terminal: OpenTerminal, place: HTMLElement): void;
  retry(terminal: OpenTerminal): void;
  close(terminal: OpenTerminal): void;
  /** Selects the folder's last used terminal, if there is one. */
  goTo(folder: string): void;
}

export const terminalsOf = onePer(createTerminals);

/**
 * The first terminal of a folder carries the plain folder name, the next one "name 2".
 */
export function nameOf({ folder, number }: OpenTerminal): string {
  const place = folderName(folder);
  return number > 1 ? `${place} ${number}` : place;
}

const isOver = ({ end }: OpenTerminal) => end.value !== null;

/**
 * Terminals that ended or were refused stay in the list but do not count towards the limit.
 */
export const isFull = ({ list }: Terminals) =>
  list.value.filter((terminal) => !isOver(terminal)).length >= TERMINAL_LIMIT;

function createTerminals({ terminal: api }: Host): Terminals {
  const list = signal<readonly OpenTerminal[]>([]);
  const current = signal<OpenTerminal | null>(null);
  const lastSeen = new Map<string, OpenTerminal>();
  effect(() => {
    if (current.value) lastSeen.set(current.value.folder, current.value);
  });

  // Holds terminals from their first start until they are closed, even after the program ends. So
  // showing a finished terminal again does not restart it; that takes retry.
  const started = new Set<OpenTerminal>();
  const byId = new Map<string, OpenTerminal>();
  let starting = 0;
  /** Output that arrives before the host has answered which terminal it belongs to. */
  const early: (() => void)[] = [];
  // An unknown id is kept for later only while some start is pending; otherwise it belongs to no
  // open terminal and is dropped.
  const tell = (id: string, act: (terminal: OpenTerminal) => void) => {
    const terminal = byId.get(id);
    if (terminal) act(terminal);
    else if (starting > 0) early.push(() => tell(id, act));
  };
  api.onData(({ id, data }) => tell(id, ({ screen }) => screen.print(data, (length) => api.ack(id, length))));
  api.onExit(({ id, ...result }) =>
    tell(id, ({ end }) => {
      end.value = result;
    }),
  );

  const start = async (terminal: OpenTerminal) => {
    started.add(terminal);
    terminal.end.value = null;
    starting++;
    const { folder, screen, program, end } = terminal;
    const size = screen.size();
    // A failed call and an empty answer both end as "refused".
    const answer = await api.spawn({ ...size, cwd: folder }).catch(() => null);
    starting--;
    if (!answer) end.value = "refused";
    // The terminal was closed while its program started.
    else if (!started.has(terminal)) api.kill(answer.id);
    else {
      byId.set(answer.id, terminal);
      program.value = answer;
      // Size changes during the start were skipped for lack of an id. Started at 80 by 24 and now
      // 100 by 24, the program is told here; with an unchanged size nothing is sent.
      resize(terminal, screen.size(), size);
      if (terminal.typed) api.write(answer.id, terminal.typed);
    }
    terminal.typed = "";
    // splice empties the queue before the loop, so output that still has no owner can queue again
    // for another pending start without being repeated in this round.
    for (const deliver of early.splice(0)) deliver();
  };
  const resize = ({ program }: OpenTerminal, { cols, rows }: Size, known?: Size) => {
    if (cols === known?.cols && rows === known.rows) return;
    if (program.peek()) api.resize(program.peek()?.id ?? "", cols, rows);
  };
  // Falls back to the folder's newest terminal, or to null when it has none.
  const goTo = (folder: string) => {
    current.value = lastSeen.get(folder) ?? list.peek().findLast((one) => one.folder === folder) ?? null;
  };

  return {
    list,
    current,
    add(folder) {
      const taken = list.peek().filter((one) => one.folder === folder);
      const numbers = new Set(taken.map(({ number }) => number));
      // Takes the lowest free number: with 1 and 3 open, the new terminal becomes 2.
      let number = 1;
      while (numbers.has(number)) number++;
      const terminal: OpenTerminal = {
        ...{ folder, number, program: signal(null), end: signal(null), typed: "" },
        screen: createScreen({
          typed(text) {
            const program = terminal.program.peek();
            if (program) api.write(program.id, text);
            else if (terminal.end.peek() === null) terminal.typed += text;
          },
          resized: (size) => resize(terminal, size),
        }),
      };
      list.value = [...list.peek(), terminal];
      current.value = terminal;
    },
    show(terminal, place) {
      // Must come before start, which reads the size that showIn has just fitted.
      terminal.screen.showIn(place);
      if (!started.has(terminal)) void start(terminal);
    },
    retry: (terminal) => void start(terminal),
    close(terminal) {
      const { folder, program, screen } = terminal;
      // A start that is still waiting sees this and kills its program once the answer arrives.
      started.delete(terminal);
      lastSeen.delete(folder);
      list.value = list.peek().filter((one) => one !== terminal);
      const id = program.peek()?.id;
      if (id !== undefined) {
        byId.delete(id);
        api.kill(id);
      }
      screen.dispose();
      if (current.peek() === terminal) goTo(folder);
    },
    goTo,
  };
}
