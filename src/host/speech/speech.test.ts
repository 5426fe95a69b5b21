/*
 * Sends recordings through `speech` to a local gateway that is started anew for each test. Its
 * address and a key are written to the settings of a temporary store, where the credential lookup
 * finds them.
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { type Gateway, startGateway } from "../../../stand-ins/gateway/gateway.ts";
import { setLanguage } from "../../shared/language/ui-language.ts";
import { temporaryStore } from "../files/temporary-folder.fixture.ts";
import { speech } from "./speech.ts";

let root: string;
let gateway: Gateway;
beforeEach(async () => {
  setLanguage("en");
  root = temporaryStore();
  gateway = await startGateway();
  writeFileSync(
    join(root, "settings.json"),
    JSON.stringify({ baseUrl: gateway.baseUrl, apiKey: "practice" }),
  );
});
afterEach(async () => {
  // Checked after each test, so a complaint from the gateway fails even a test whose own
  // expectations hold.
  expect(gateway.complaints).toEqual([]);
  await gateway.close();
});

const sound = Buffer.from("sound").toString("base64");
async function transcribe(audioBase64: string, mime = "audio/webm;codecs=opus"): Promise<unknown> {
  const params = { audioBase64, mime };
  return speech().requests?.["speech/transcribe"]?.(params, {}, params);
}

test("a recording becomes text, whatever its codec", async () => {
  expect(await transcribe(sound)).toMatchObject({ text: expect.stringContaining("1 KB"), language: "pt" });
  // The codec is dropped from the type, and the file name gets the matching extension.
  expect(gateway.requests[0]?.body.toString()).toMatch(
    /filename="recording\.webm"\r\nContent-Type: audio\/webm\r\n/,
  );
  // Silence is a valid answer: an empty text is kept, and a blank language is left out.
  gateway.play({ route: "/transcriptions", body: { text: "", language: " " } });
  expect(await transcribe(sound)).toEqual({ text: "" });
});

test.each([
  ["The recording is empty.", "", undefined],
  ["Invalid required parameter: audioBase64.", "abc", undefined],
  ["That recording format is not supported.", sound, "audio/aac"],
  ["The recording is too long.", "A".repeat(34_952_536), undefined],
])("is refused before it is sent: %s", async (message, audio, mime) => {
  // The longest row passes the estimate on the encoded text, as 34,952,536 / 4 * 3 is 26,214,402,
  // exactly the limit plus 2. The check on the decoded bytes refuses it.
  await expect(transcribe(audio, mime)).rejects.toThrow(message);
  expect(gateway.requests).toEqual([]);
});

test.each([
  [
    { status: 422, body: { error: { message: `${"no ".repeat(100)}` } } },
    /^Request failed \(422\)\. (?:no ){66}n…$/,
  ],
  [{ body: "{}" }, "Invalid response from the endpoint: no text"],
  [{ body: "<html>" }, /^Invalid response from the endpoint: /],
])("%j is told", async (fault, message) => {
  gateway.play({ route: "/transcriptions", ...fault });
  await expect(transcribe(sound)).rejects.toThrow(message);
});
