/*
 * Plays the host for the memory page with made-up answers held in plain module state. All three
 * recordings read and write the same `state`, so an edit made through one shows in the others.
 * Each change to the entries goes through `change`, which raises the revision that the next save
 * is checked against.
 */
import type { ProjectMemoryEntry, ProjectMemoryState } from "../../../shared/sessions/project-memory.ts";
import { record, shellAfter } from "../../host/recording.ts";

const folder = "/home/ana/bancada";
const entry = (id: string, text: string, daysAgo: number): ProjectMemoryEntry => {
  const at = Date.now() - daysAgo * 86_400_000;
  return { id, text, createdAt: at, updatedAt: at, approvedAt: at, source: { kind: "manual" } };
};
let state: ProjectMemoryState = {
  scope: { id: "scope", endpoint: "https://gateway.example", userId: "ana", workspace: folder },
  enabledOverride: null,
  defaultEnabled: true,
  defaultRevision: 1,
  enabled: true,
  revision: 3,
  entries: [
    entry("1", "Textos da interface sempre em português e inglês, no mesmo commit.", 20),
    entry("2", "Rode só os testes da pasta que mudou; a suíte inteira fica para a CI.", 3),
  ],
};
/**
 * Replaces `state` instead of editing it, so an answer handed out earlier keeps its old entries
 * and revision.
 */
const change = (entries: readonly ProjectMemoryEntry[]) => {
  state = { ...state, revision: state.revision + 1, entries: [...entries] };
  return { state };
};

export const memory = record({
  answers: {
    "workspace/recents": { dirs: [folder, "/home/ana/loja-web"] },
    "memory/list": () => ({ state }),
    "memory/save": ({ id, text, expectedRevision }) => {
      // A save must name the revision it was based on. With the state at 3, a save that says 3
      // passes and moves it to 4; a second one that still says 3 throws.
      if (expectedRevision !== state.revision) {
        throw new Error("A memória mudou em outra janela. Recarregue antes de salvar.");
      }
      return change(
        id
          ? state.entries.map((known) => (known.id === id ? { ...known, text } : known))
          : [...state.entries, entry("new", text, 0)],
      );
    },
    "memory/delete": ({ id }) => change(state.entries.filter((known) => known.id !== id)),
    "memory/clear": () => change([]),
    "memory/setEnabled": ({ enabled }) => {
      state = { ...state, enabledOverride: enabled };
      return { state };
    },
  },
  later: [shellAfter(0, { kind: "intent", intent: { kind: "tab", tab: "settings", page: "memory" } })],
});

let isConfirmed = false;
/** Signed in, but the server confirms the account only after the first question. */
export const unconfirmed = record({
  ...memory,
  answers: {
    ...memory.answers,
    "memory/list": () => {
      // The flag is read before it is set, so the first call answers with a null state and later
      // calls with the real one.
      const read = isConfirmed ? { state } : { state: null, reason: "sign-in" as const };
      isConfirmed = true;
      return read;
    },
  },
});

/** A preference is added in another window while this one is open. */
export const changedElsewhere = record({
  ...memory,
  answers: {
    ...memory.answers,
    "memory/list": () => {
      // Taken before the entry is added: the first caller gets revision 3 while the state moves to
      // 4, so its next save is refused. The id check keeps later calls from adding the entry
      // again.
      const read = { state };
      if (!state.entries.some(({ id }) => id === "elsewhere")) {
        change([...state.entries, entry("elsewhere", "Nada de emojis.", 0)]);
      }
      return read;
    },
  },
});
