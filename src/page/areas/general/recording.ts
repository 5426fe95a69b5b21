/*
 * Makes a recording whose one later step opens the general settings.
 */
import { record, shellAfter } from "../../host/recording.ts";

export const general = record({
  answers: {},
  later: [shellAfter(0, { kind: "intent", intent: { kind: "tab", tab: "settings", page: "general" } })],
});
