import type { MenuBarSnapshot } from "../protocol/shell-protocol.ts";
import { ActivityCopy } from "./activity-copy.ts";
import { ShellCopy } from "./shell-copy.ts";

/** The default number of rows in a session snapshot, and the largest that a page may ask for. */
export const MENU_BAR_LIMIT = 6;
export const PALETTE_LIMIT = 12;

/** What one run of a session did. */
export interface ActivityStats {
  seconds: number;
  files: number;
  commands: number;
  tokens: number;
}

/** "3 min · 2 arquivos · 5 comandos · 12k tokens", without the parts that are zero. */
export function summaryLine({ seconds, files, commands, tokens }: ActivityStats): string {
  const parts = [ActivityCopy.duration(seconds)];
  if (files > 0) parts.push(ActivityCopy.fileCount(files));
  if (commands > 0) parts.push(ActivityCopy.commandCount(commands));
  if (tokens > 0) parts.push(ActivityCopy.tokenCount(tokens));
  return parts.join(" · ");
}

/** The most important result of a run, and its duration. */
export function notificationLine({ seconds, files, commands }: ActivityStats): string {
  const duration = ActivityCopy.duration(seconds);
  if (files > 0) return `${ActivityCopy.changedFileCount(files)} · ${duration}`;
  if (commands > 0) return `${ActivityCopy.commandCount(commands)} · ${duration}`;
  return duration;
}

/** The symbol in the tray: the state that needs the person most wins. */
export function menuBarSymbol(snapshot: MenuBarSnapshot): string {
  if (snapshot.unseenFailed > 0) return "exclamationmark.circle.fill";
  if (snapshot.unseen > 0) return "checkmark.circle.fill";
  if (snapshot.waiting > 0) return "questionmark.circle.fill";
  if (snapshot.running > 0) return "circle.dotted";
  return "chevron.left.forwardslash.chevron.right";
}

export function menuBarLabel(snapshot: MenuBarSnapshot): string {
  if (snapshot.unseen > 0) return ShellCopy.menuBarLabelUnseen(snapshot.unseen);
  if (snapshot.waiting > 0) return ShellCopy.menuBarLabelWaiting();
  if (snapshot.running === 0) return ShellCopy.appName();
  return ShellCopy.menuBarLabelRunning(snapshot.running);
}
