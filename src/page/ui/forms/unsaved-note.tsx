import { text } from "../../language.ts";

/** Tells that a form shows changes from before which are not saved. */
export const UnsavedNote = ({ isUnsaved }: { isUnsaved: boolean }) =>
  isUnsaved ? <p class="dim lead">{text("Alterações não salvas", "Unsaved changes")}</p> : null;
