/*
 * Recognizes the listed permission modes in unchecked values and replaces anything else with
 * "auto".
 */
import { PERMISSION_MODES, type PermissionMode } from "./settings.ts";

export function isPermissionMode(value: unknown): value is PermissionMode {
  return (PERMISSION_MODES as readonly unknown[]).includes(value);
}

export const normalizePermissionMode = (value: unknown): PermissionMode =>
  isPermissionMode(value) ? value : "auto";
