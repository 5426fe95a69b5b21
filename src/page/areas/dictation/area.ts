/*
 * Registers dictation as a console tool, drawn by the Dictation component.
 */
import { consoleArea } from "../../store/area.ts";
import { Dictation } from "./dictation.tsx";

export const dictation = consoleArea({ id: "dictation", tool: Dictation });
