import { llmSpeechDeleteTranscriptionHistory } from "../funcs/llmSpeechDeleteTranscriptionHistory.ts";
import { llmSpeechDeleteTtsHistory } from "../funcs/llmSpeechDeleteTtsHistory.ts";
import { llmSpeechGetTranscriptionHistory } from "../funcs/llmSpeechGetTranscriptionHistory.ts";
import { llmSpeechGetTranscriptionHistoryContent } from "../funcs/llmSpeechGetTranscriptionHistoryContent.ts";
import { llmSpeechGetTtsHistory } from "../funcs/llmSpeechGetTtsHistory.ts";
import { llmSpeechGetTtsHistoryContent } from "../funcs/llmSpeechGetTtsHistoryContent.ts";
import { llmSpeechListTranscriptionHistory } from "../funcs/llmSpeechListTranscriptionHistory.ts";
import { llmSpeechListTtsHistory } from "../funcs/llmSpeechListTtsHistory.ts";
import { llmSpeechLivekitToken } from "../funcs/llmSpeechLivekitToken.ts";
import { llmSpeechSpeak } from "../funcs/llmSpeechSpeak.ts";
import { llmSpeechSpeakStreaming } from "../funcs/llmSpeechSpeakStreaming.ts";
import { llmSpeechTranscribe } from "../funcs/llmSpeechTranscribe.ts";
import { group } from "../lib/group.ts";

/** Speech to text, text to speech, and spoken conversations. */
export class Speech extends group({
  getTtsHistoryContent: llmSpeechGetTtsHistoryContent,
  speakStreaming: llmSpeechSpeakStreaming,
  transcribe: llmSpeechTranscribe,
  speak: llmSpeechSpeak,
  livekitToken: llmSpeechLivekitToken,
  listTtsHistory: llmSpeechListTtsHistory,
  getTtsHistory: llmSpeechGetTtsHistory,
  deleteTtsHistory: llmSpeechDeleteTtsHistory,
  listTranscriptionHistory: llmSpeechListTranscriptionHistory,
  getTranscriptionHistory: llmSpeechGetTranscriptionHistory,
  deleteTranscriptionHistory: llmSpeechDeleteTranscriptionHistory,
  getTranscriptionHistoryContent: llmSpeechGetTranscriptionHistoryContent,
}) {}

export { GetTtsHistoryContentAcceptEnum } from "../funcs/llmSpeechGetTtsHistoryContent.ts";
export { SpeakStreamingAcceptEnum } from "../funcs/llmSpeechSpeakStreaming.ts";
