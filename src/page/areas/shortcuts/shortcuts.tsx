/*
 * Lists the key combinations by group and lets each be recorded anew, removed or set back. Only
 * the differences from the defaults are kept, in `shortcutOverrides`. Each row works out the
 * complete new set of them and passes it up to `save`, so the rows keep nothing but their
 * recording and their message.
 */
import { useState } from "preact/hooks";
import {
  isBindableChord,
  isReservedChord,
  SHELL_BINDINGS,
  type ShellBinding,
  type ShortcutOverrides,
  shellChord,
} from "../../../shared/shortcuts/shortcuts.ts";
import { offeredBindings, useWorkbench } from "../../store/workbench.ts";
import { Failure, useAction } from "../../ui/action.tsx";
import { IconButton } from "../../ui/icon-button.tsx";
import { chordOf, chordText, isMac } from "../../ui/keyboard/chords.ts";
import { texts } from "./texts.ts";
import "./shortcuts.css";

const GROUPS = ["navigate", "panes"] as const;

/** All key combinations that can be changed. */
export default function Shortcuts() {
  const workbench = useWorkbench();
  const { settings } = workbench;
  const { run, problem } = useAction();
  const overrides = settings.current.value.shortcutOverrides;
  // Replaces all overrides at once, so callers must pass the ones that they want to keep. An empty
  // object restores every default.
  const save = (changed: ShortcutOverrides) => void run(() => settings.save({ shortcutOverrides: changed }));
  const bindings = offeredBindings(workbench);
  return (
    <div class="shortcut-settings">
      <Failure message={problem} />
      {GROUPS.map((group) => (
        <section key={group}>
          <h2>{texts.groups[group]()}</h2>
          {bindings
            .filter((binding) => binding.group === group)
            .map((binding) => (
              <Shortcut key={binding.id} binding={binding} overrides={overrides} save={save} />
            ))}
        </section>
      ))}
      {Object.keys(overrides).length > 0 && (
        <div class="actions">
          <button type="button" class="button quiet" onClick={() => save({})}>
            {texts.restoreAll()}
          </button>
        </div>
      )}
    </div>
  );
}

interface ShortcutProps {
  binding: ShellBinding;
  overrides: ShortcutOverrides;
  save: (overrides: ShortcutOverrides) => void;
}

function Shortcut({ binding, overrides, save }: ShortcutProps) {
  const { id, label, chord: usual } = binding;
  const [isRecording, setRecording] = useState(false);
  const [problem, setProblem] = useState("");
  const chord = shellChord(id, overrides);
  const shown = chord === null ? texts.none() : chordText(chord);
  // `others` is the set without this action's entry; saving it brings the default back.
  const { [id]: own, ...others } = overrides;

  const record = (event: KeyboardEvent) => {
    // Modifier keys alone are only the beginning of a combination.
    if (!isRecording || /^(?:Control|Meta|Shift|Alt|AltGraph)$/.test(event.key)) return;
    // Before the check for Escape, so that while recording neither Escape nor a chord already in
    // use does its usual work in the page.
    event.preventDefault();
    event.stopPropagation();
    if (event.key === "Escape") return stop();
    const pressed = chordOf(event, isMac());
    const reason = problemWith(pressed, id, overrides);
    setProblem(reason);
    // The recording stays on after a refusal, and another combination can be pressed at once.
    if (reason) return;
    setRecording(false);
    // The default is not stored as an override: pressing it drops the entry, and the undo button
    // goes away.
    save(pressed === usual ? others : { ...overrides, [id]: pressed });
  };
  const restore = () => {
    // Another action may have the usual combination now.
    const reason = problemWith(usual, id, overrides);
    setProblem(reason);
    if (!reason) save(others);
  };
  // Also runs when the button loses the focus, so a recording never goes on unnoticed.
  const stop = () => {
    setRecording(false);
    setProblem("");
  };
  return (
    <div class="field">
      <span>{label}</span>
      <span class="actions">
        {own !== undefined && <IconButton icon="undo" name={texts.restore(label)} press={restore} />}
        {chord !== null && (
          <IconButton
            icon="cross"
            name={texts.remove(label)}
            press={() => save({ ...overrides, [id]: "" })}
          />
        )}
        <button
          type="button"
          class="button quiet chord"
          aria-label={isRecording ? texts.press() : texts.change(label, shown)}
          aria-pressed={isRecording}
          onClick={() => setRecording(!isRecording)}
          onKeyDown={record}
          onBlur={stop}
        >
          {isRecording ? texts.press() : shown}
        </button>
      </span>
      {problem && (
        <small class="removed" role="alert">
          {problem}
        </small>
      )}
    </div>
  );
}

/** Why a combination can't be used for this action; "" when it can. */
function problemWith(chord: string, id: string, overrides: ShortcutOverrides): string {
  if (isReservedChord(chord)) return texts.reserved(chordText(chord));
  if (!isBindableChord(chord)) return texts.unusable();
  // Compares with the combinations now in force, not the defaults, so one that another action has
  // given up is free. They are compared as displayed: two that read the same count as the same.
  const other = SHELL_BINDINGS.find(
    (candidate) =>
      candidate.id !== id && chordText(shellChord(candidate.id, overrides) ?? "") === chordText(chord),
  );
  return other ? texts.taken(chordText(chord), other.label) : "";
}
