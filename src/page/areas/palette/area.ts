/*
 * Registers the palette as a surface, with a command that closes it if open and otherwise puts it
 * in place of whatever dialog is shown.
 */
import { commands, surfaceArea } from "../../store/area.ts";
import { Palette } from "./palette.tsx";

const ID = "palette";

export const palette = surfaceArea({ id: ID, surface: Palette });

export const paletteCommands = commands({
  palette: ({ dialog }) => {
    dialog.value = dialog.peek() === ID ? null : ID;
  },
});
