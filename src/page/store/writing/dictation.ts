import { signal } from "@preact/signals";
import { onePer } from "../one-per.ts";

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

/** The dictation for a session's or chat's unsent text. It goes on while the person is elsewhere. */
export const dictationOf = onePer((_writer: object) => signal<Dictation | null>(null));
