/*
 * Records the microphone with a MediaRecorder while an analyser on the same stream reports the
 * volume about twelve times a second. The caller ends a recording with either finish(), which
 * returns the sound, or cancel(), which drops it; both release the microphone.
 */
import type { Recording } from "../../store/writing/dictation.ts";

const LEVELS_PER_SECOND = 12;
const BITS_PER_SECOND = 32_000;

/** Records from the microphone, and reports the volume to `hear`, from 0 to 1. */
export async function record(microphoneId: string, hear: (level: number) => void): Promise<Recording> {
  const stream = await listen(microphoneId);
  const recorder = new MediaRecorder(stream, { audioBitsPerSecond: BITS_PER_SECOND });
  const pieces: Blob[] = [];
  recorder.addEventListener("dataavailable", ({ data }) => pieces.push(data));
  // The recorder hands over its last data before it fires "stop", so once this resolves the pieces
  // are complete.
  const stopped = new Promise<void>((resolve) =>
    recorder.addEventListener("stop", () => resolve(), { once: true }),
  );
  recorder.start();

  const context = new AudioContext();
  // At 48 kHz, 4096 samples span about 85 ms, close to the 83 ms between two readings, so hardly
  // any sound goes unmeasured.
  const analyser = new AnalyserNode(context, { fftSize: 4096 });
  context.createMediaStreamSource(stream).connect(analyser);
  const samples = new Float32Array(analyser.fftSize);
  const timer = setInterval(() => {
    analyser.getFloatTimeDomainData(samples);
    hear(loudness(samples));
  }, 1000 / LEVELS_PER_SECOND);

  const end = () => {
    clearInterval(timer);
    void context.close();
    // stop() throws on a recorder that is already inactive.
    if (recorder.state !== "inactive") recorder.stop();
    for (const track of stream.getTracks()) track.stop();
  };
  return {
    async finish() {
      end();
      await stopped;
      return new Blob(pieces, { type: recorder.mimeType });
    },
    cancel: end,
  };
}

/** If the chosen microphone is unplugged, any other is used. */
async function listen(microphoneId: string): Promise<MediaStream> {
  const devices = navigator.mediaDevices;
  // An empty id means that no microphone was chosen.
  if (microphoneId === "") return devices.getUserMedia({ audio: true });
  return devices
    .getUserMedia({ audio: { deviceId: { exact: microphoneId } } })
    .catch(() => devices.getUserMedia({ audio: true }));
}

/** Speech has a low level, so the scale is stretched. */
function loudness(samples: Float32Array): number {
  // The root of the mean square: samples of a steady 0.1 give 0.1, shown as 0.5. From 0.2 upwards
  // the result is capped at 1.
  const energy = samples.reduce((sum, sample) => sum + sample * sample, 0) / samples.length;
  return Math.min(1, Math.sqrt(energy) * 5);
}
