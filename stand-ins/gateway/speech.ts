import { badRequest } from "./refusal.ts";
import type { Exchange, Routes } from "./route.ts";

/** Checks recordings as strictly as a real gateway, but answers with a fixed text. */
export function speechRoutes(base: string): Routes {
  return {
    [`POST ${base}/speech/transcriptions`]: {
      credential: "account",
      answer(exchange) {
        const bytes = recordedBytes(exchange);
        const text = `Texto de prática de uma gravação de ${Math.ceil(bytes / 1024)} KB.`;
        return { json: { text, language: "pt", confidence: 1 } };
      },
    },
  };
}

/** The size of the only file in the form. */
function recordedBytes({ headers, body }: Exchange): number {
  const boundary = /^multipart\/form-data; boundary=(.+)$/.exec(headers["content-type"] ?? "")?.[1];
  if (!boundary) throw badRequest("the body is no form");
  const parts = body.toString("latin1").split(`--${boundary}`).slice(1, -1);
  const [head = "", ...content] = (parts[0] ?? "").split("\r\n\r\n");
  const isFile = /name="file"; filename="recording\.(?:webm|ogg|m4a|mp3|wav|flac)"/.test(head);
  if (parts.length !== 1 || !isFile) throw badRequest("the form needs one file named recording");
  return content.join("\r\n\r\n").length - "\r\n".length;
}
