import { createHash, randomUUID } from "node:crypto";
import { mkdirSync, readFileSync, readlinkSync, renameSync, rmSync, statSync, writeFileSync } from "node:fs";
import { connect, createServer, type Server } from "node:net";
import { hostname, tmpdir } from "node:os";
import { join } from "node:path";

interface Profile {
  folder: string;
  /**
   * `shows` is called when the application is started again. It returns true if this process has shown a window
   * instead.
   */
  onSecondStart(shows: () => boolean): void;
  release(): void;
}

/** Another process of the application has shown its window, so this one can end. */
export class AlreadyRunning extends Error {}

const MOST_PROFILES = 64;

/**
 * Each browser needs its own profile folder. Several processes of the application may run at once, and each uses the
 * first free folder. `isTakenByOthers` tells whether another user's program has the name of a lock.
 */
export async function takeProfile(
  root: string,
  isTakenByOthers = (_name: string) => false,
): Promise<Profile> {
  for (let slot = 1; slot <= MOST_PROFILES; slot++) {
    const folder = join(root, String(slot));
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    let lock = await lockFolder(folder);
    if (!lock && isTakenByOthers(lockName(folder))) {
      // The system shows the names of locks to everybody. The browser's own lock still tells whether the folder is free.
      if (!(await isOpen(folder))) lock = await listen(`\0${randomUUID()}`);
    } else if (!lock && (await showsItself(lockName(folder)))) throw new AlreadyRunning();
    if (!lock) continue;
    if (!(await isElsewhere(folder))) {
      // A person who starts the application again while its window is still opening waits for that window.
      let showsWindow = () => true;
      lock.removeAllListeners("connection");
      lock.on("connection", (socket) => socket.on("error", () => {}).end(showsWindow() ? SHOWN : ""));
      return {
        folder,
        onSecondStart(shows) {
          showsWindow = shows;
        },
        release: () => lock.close(),
      };
    }
    lock.close();
  }
  throw new Error(`Every browser profile in ${root} is in use.`);
}

/**
 * The name of a local socket that locks the folder. The lock ends with its process, even after a crash. The name
 * contains the folder's inode number, so that other users can't guess it.
 */
function lockName(folder: string): string {
  const { ino } = statSync(folder);
  const digest = createHash("sha256").update(`${ino}\0${folder}`).digest("hex");
  const name = `shell-profile-${digest.slice(0, 32)}`;
  if (process.platform === "win32") return `\\\\.\\pipe\\${name}`;
  return process.platform === "linux" ? `\0${name}` : join(tmpdir(), name);
}

async function lockFolder(folder: string): Promise<Server | undefined> {
  const file = lockName(folder);
  const lock = await listen(file);
  // On macOS the socket is a file that remains after a crash, so remove it if no process answers.
  if (lock || process.platform !== "darwin" || (await answers(file))) return lock;
  rmSync(file, { force: true });
  return listen(file);
}

/**
 * Whether another computer that shares this home folder uses the profile. The browser's own lock remains after a
 * crash and contains the computer's name and a process number. After a renaming the browser would ask about it at
 * every start, and it would kill another browser that has this number by now; such a lock is removed.
 */
async function isElsewhere(folder: string): Promise<boolean> {
  const browserLock = join(folder, "SingletonLock");
  const note = join(folder, "machine");
  const machine = read(() => readFileSync("/etc/machine-id", "utf8")) ?? "";
  const holder = read(() => readlinkSync(browserLock));
  if (holder !== undefined) {
    const isRenamed = holder.slice(0, holder.lastIndexOf("-")) !== hostname();
    if (isRenamed && read(() => readFileSync(note, "utf8")) !== machine) return true;
    if (isRenamed || !(await isOpen(folder))) rmSync(browserLock, { force: true });
  }
  writeFileSync(note, machine);
  return false;
}

/** Whether a browser on this computer has the profile open. */
async function isOpen(folder: string): Promise<boolean> {
  const socket = read(() => readlinkSync(join(folder, "SingletonSocket")));
  return socket !== undefined && (await answers(socket));
}

function read(from: () => string): string | undefined {
  try {
    return from();
  } catch {
    return undefined;
  }
}

function listen(path: string): Promise<Server | undefined> {
  const server = createServer((socket) => socket.destroy());
  return new Promise((resolve, reject) => {
    server.once("error", (error: NodeJS.ErrnoException) =>
      error.code === "EADDRINUSE" ? resolve(undefined) : reject(error),
    );
    server.listen(path, () => {
      server.unref();
      resolve(server);
    });
  });
}

const SHOWN = "shown";
const ANSWER_LIMIT = 3000;

function showsItself(path: string): Promise<boolean> {
  return new Promise((resolve) => {
    let answer = "";
    const socket = connect(path);
    socket.setTimeout(ANSWER_LIMIT, () => socket.destroy());
    socket.on("data", (piece) => {
      answer += piece;
    });
    socket.on("error", () => {});
    socket.on("close", () => resolve(answer === SHOWN));
  });
}

function answers(path: string): Promise<boolean> {
  return new Promise((resolve) => {
    const socket = connect(path, () => resolve(true));
    socket.on("error", () => resolve(false));
    socket.on("connect", () => socket.destroy());
  });
}

/** Adds settings to the profile's preferences, which the browser reads only when it starts. */
export function writePreferences(profile: string, change: Record<string, Record<string, unknown>>): void {
  const folder = join(profile, "Default");
  const file = join(folder, "Preferences");
  let preferences: Record<string, Record<string, unknown>> = {};
  try {
    preferences = JSON.parse(readFileSync(file, "utf8"));
  } catch {
    // This is the first start, or the file is damaged and the browser would discard it too.
  }
  for (const [group, values] of Object.entries(change)) {
    preferences[group] = { ...preferences[group], ...values };
  }
  mkdirSync(folder, { recursive: true });
  writeFileSync(`${file}.new`, JSON.stringify(preferences));
  renameSync(`${file}.new`, file);
}

/** A folder that comes before the system's on the browser's search path. */
export const menuPrograms = (profile: string) => join(profile, "programs");

/**
 * When the frame page is installed, the browser adds it to the system's menus with programs that are slow and that it
 * waits for. The menu entry would start the browser without its host, so these replacements do nothing. Neither do
 * those for the programs with which the browser opens addresses: a frame with the address "mailto:ana@example.org"
 * would start the mail program.
 */
export function layMenuPrograms(profile: string): void {
  const folder = menuPrograms(profile);
  mkdirSync(folder, { recursive: true });
  for (const name of ["xdg-desktop-menu", "xdg-icon-resource", "xdg-open", "xdg-email"]) {
    writeFileSync(join(folder, name), "#!/bin/sh\n", { mode: 0o755 });
  }
}
