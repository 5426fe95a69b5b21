/*
 * Checks a recording sent as base64, posts it to the gateway as a form and reduces the answer to a
 * text with an optional language and confidence. Size, encoding and format are checked before
 * anything is sent, so a bad recording costs no request. Failures of the exchange, refusals by
 * status and unusable answers each become an error with a readable sentence.
 */
import { t } from "../../shared/language/ui-language.ts";
import type { Transcription } from "../../shared/speech/speech-requests.ts";
import { cutText } from "../../shared/text/cut-text.ts";
import { asNumber, asRecord, type JsonRecord, str } from "../../shared/text/json-values.ts";
import type { Subsystem } from "../bridge/subsystem.ts";
import { askGateway, readRecord } from "../gateway/ask-gateway.ts";
import { endpointMessage, GatewayError } from "../gateway/gateway-error.ts";
import type { HttpAnswer } from "../http/http-exchange.ts";
import { gatewayEndpoint, missingCredential } from "../settings/credential-provider.ts";

const MAX_RECORDING_BYTES = 25 * 1024 * 1024;
const TIMEOUT_MS = 60_000;
/**
 * Counts the ellipsis too.
 */
const MAX_DETAIL_CHARS = 200;

/** The recording formats that the gateway accepts, with their file extensions. */
const EXTENSIONS: Readonly<Record<string, string>> = {
  "audio/webm": "webm",
  "video/webm": "webm",
  "audio/ogg": "ogg",
  "audio/mp4": "m4a",
  "audio/m4a": "m4a",
  "audio/x-m4a": "m4a",
  "audio/mpeg": "mp3",
  "audio/mp3": "mp3",
  "audio/wav": "wav",
  "audio/wave": "wav",
  "audio/x-wav": "wav",
  "audio/flac": "flac",
  "audio/x-flac": "flac",
};

/** Turns recorded speech into text. */
export function speech(): Subsystem {
  return {
    requests: {
      "speech/transcribe": ({ audioBase64, mime }) => transcribe(readRecording(audioBase64), str(mime)),
    },
  };
}

function readRecording(value: unknown): Buffer {
  const encoded = str(value);
  // Four characters encode three bytes, and padding makes this estimate up to 2 too high, hence
  // the allowance. Coming first, it spares the pattern and the decoder an oversized text;
  // `uploadOf` checks the exact size.
  if ((encoded.length / 4) * 3 > MAX_RECORDING_BYTES + 2) throw tooLong();
  // `Buffer.from` skips characters that are not base64 instead of failing, so a damaged text must
  // be caught here. An empty string passes and is refused later as an empty recording.
  if (typeof value === "string" && encoded.length % 4 === 0 && /^[A-Za-z0-9+/]*={0,2}$/.test(encoded)) {
    return Buffer.from(encoded, "base64");
  }
  throw new Error(
    t("Parâmetro obrigatório inválido: audioBase64.", "Invalid required parameter: audioBase64."),
  );
}

/** The text of a recording. Error messages are shown to the person. */
async function transcribe(recording: Buffer, mime: string): Promise<Transcription> {
  const endpoint = gatewayEndpoint();
  if (!endpoint.credential) throw new Error(missingCredential().guidance);
  const form = uploadOf(recording, mime);
  const answer = await askGateway(
    endpoint,
    `${endpoint.baseUrl}/speech/transcriptions?model=auto&store=false`,
    {
      method: "POST",
      headers: { accept: "application/json", "content-type": form.headers.get("content-type") ?? "" },
      body: Buffer.from(await form.arrayBuffer()),
      signal: AbortSignal.timeout(TIMEOUT_MS),
    },
  ).catch(failed);
  // An error status arrives as an ordinary answer, so it has to be turned into an error here.
  if (answer.status < 200 || answer.status > 299) throw await refusal(answer);
  return readTranscription(await readRecord(answer).catch(failed));
}

/** `Response` encodes the form, and sets a content type with the matching boundary. */
function uploadOf(recording: Buffer, mime: string): Response {
  if (recording.length === 0) throw new Error(t("A gravação está vazia.", "The recording is empty."));
  if (recording.length > MAX_RECORDING_BYTES) throw tooLong();
  // "audio/webm;codecs=opus" becomes "audio/webm", the form in which the table lists it.
  const type = mime.split(";", 1).join("").trim().toLowerCase();
  // The type comes from the caller, and a plain lookup of "constructor" would find an inherited
  // property.
  const extension = Object.hasOwn(EXTENSIONS, type) ? EXTENSIONS[type] : undefined;
  if (!extension) {
    throw new Error(t("Formato de gravação não suportado.", "That recording format is not supported."));
  }
  const form = new FormData();
  form.append("file", new Blob([recording], { type }), `recording.${extension}`);
  return new Response(form);
}

async function refusal(answer: HttpAnswer): Promise<Error> {
  const sentence = endpointMessage(new GatewayError({ kind: "http", status: answer.status, message: "" }));
  // A body that can't be read as a record counts as empty, so the sentence about the status is
  // still told.
  const body = await readRecord(answer).catch((): JsonRecord => ({}));
  const { error, message, detail } = body;
  // The first text that is not blank wins. `error` is tried as an object with a message and then
  // as a plain string.
  const reason = [asRecord(error)?.message, error, message, detail]
    .map((text) => str(text).replace(/\s+/g, " ").trim())
    .find((text) => text !== "");
  if (!reason) return new Error(sentence);
  // Cuts to 199 characters and adds the ellipsis, 200 in all.
  const shown = reason.length > MAX_DETAIL_CHARS ? `${cutText(reason, MAX_DETAIL_CHARS - 1)}…` : reason;
  return new Error(`${sentence} ${shown}`);
}

function readTranscription(answer: JsonRecord): Transcription {
  if (typeof answer.text !== "string") {
    throw new Error(
      t("Resposta inválida do endpoint: sem texto", "Invalid response from the endpoint: no text"),
    );
  }
  const language = str(answer.language).trim();
  const confidence = asNumber(answer.confidence);
  // Confidence is compared with null, so that 0 is kept.
  return { text: answer.text, ...(language && { language }), ...(confidence !== null && { confidence }) };
}

/**
 * Returns `never`, so a `catch` with it leaves the type of the awaited answer unchanged.
 */
function failed(error: unknown): never {
  throw new Error(endpointMessage(error));
}

const tooLong = () => new Error(t("A gravação é longa demais.", "The recording is too long."));
