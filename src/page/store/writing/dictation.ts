import { type Signal, signal } from "@preact/signals";

/** A recording in progress. */
export interface Recording {
  /** Ends the recording and answers the sound. */
  finish(): Promise<Blob>;
  cancel(): void;
}

export type Dictation =
  /** The microphone is being opened. */
  | { kind: "opening" }
  | { kind: "listening"; since: number; recording: Recording }
  | { kind: "writing" }
  /** `sound` is set when the recording can be sent again, so that nothing said is lost. */
  | { kind: "failed"; problem: string; sound?: Blob };

const dictations = new WeakMap<object, Signal<Dictation | null>>();

/** The dictation for a session's or chat's unsent text. It goes on while the person is elsewhere. */
export function dictationOf(writer: object): Signal<Dictation | null> {
  const known = dictations.get(writer) ?? signal<Dictation | null>(null);
  dictations.set(writer, known);
  return known;
}
