export interface HandoffItem {
  text: string;
  state: "open" | "done" | "refused";
}

/** What whoever continues the work has to know. */
export interface SessionHandoff {
  version: 1;
  items: HandoffItem[];
}
