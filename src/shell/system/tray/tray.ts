import type { Notification, Tray, TrayOptions } from "../../contract.ts";
import type { Bus } from "../bus.ts";
import { MAC_TRAY } from "./mac-tray.ts";
import { panelTray } from "./panel-tray.ts";
import { ProgramTray } from "./program-tray.ts";
import { WINDOWS_TRAY } from "./windows-tray.ts";

export interface StatusTray extends Tray {
  /** Whether the system shows the icon. */
  isShown(): boolean;
  /** Present if the system has no other way to show a notification without a window. */
  notify?(notification: Notification, clicked: () => void): void;
}

interface Surroundings {
  name: string;
  environment: NodeJS.ProcessEnv;
  bus(): Promise<Bus | undefined>;
}

/** An icon beside the clock, drawn by the desktop's panel or by a program of the system. */
export function createTray(
  { name, environment, bus }: Surroundings,
  options: TrayOptions,
  platform = process.platform,
): StatusTray {
  if (platform === "darwin") return new ProgramTray(MAC_TRAY, environment, options);
  if (platform === "win32") return new ProgramTray(WINDOWS_TRAY, environment, options);
  return panelTray(bus(), name, options);
}
