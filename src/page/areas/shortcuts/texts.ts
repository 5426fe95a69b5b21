/*
 * Texts of the shortcuts page in Portuguese and English. They are functions, so the language is
 * looked up at each call and not once at loading.
 */
import { text } from "../../language.ts";

export const texts = {
  title: () => text("Atalhos", "Shortcuts"),
  groups: {
    navigate: () => text("Navegar", "Navigate"),
    panes: () => text("Painéis", "Panes"),
  },
  none: () => text("Nenhum", "None"),
  press: () => text("Aperte as teclas…", "Press the keys…"),
  // Read out as the name of the button, with the current chord first: "Ctrl ⇧ Y: mudar o atalho de
  // “Voltar”".
  change: (label: string, chord: string) =>
    text(`${chord}: mudar o atalho de “${label}”`, `${chord}: change the shortcut of “${label}”`),
  remove: (label: string) => text(`Remover o atalho de “${label}”`, `Remove the shortcut of “${label}”`),
  restore: (label: string) =>
    text(`Voltar ao atalho padrão de “${label}”`, `Back to the default shortcut of “${label}”`),
  // The label is that of the other action, which holds the chord.
  taken: (chord: string, label: string) =>
    text(`${chord} já é o atalho de “${label}”.`, `${chord} is already the shortcut of “${label}”.`),
  reserved: (chord: string) =>
    text(`${chord} tem outra função e não pode mudar.`, `${chord} does something else and cannot change.`),
  unusable: () =>
    text(
      "Um atalho precisa de Ctrl ou Alt e de mais uma tecla.",
      "A shortcut needs Ctrl or Alt and another key.",
    ),
  restoreAll: () => text("Restaurar os atalhos padrão", "Restore the default shortcuts"),
};
