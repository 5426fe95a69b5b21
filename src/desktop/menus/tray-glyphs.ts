import type { TrayImage } from "../../shell/contract.ts";

/** In points. */
const SIZE = 22;
/** Pixels in a point, and samples along a pixel's side. */
const SCALE = 2;
const SAMPLES = 3;
const CENTRE = SIZE / 2;
const RADIUS = CENTRE - 3;
const DASHES = 8;

/** Whether a point, relative to the centre, is drawn. */
type Shape = (x: number, y: number) => boolean;

const ring: Shape = (x, y) => Math.abs(Math.hypot(x, y) - RADIUS) <= 1.6;
const disc: Shape = (x, y) => Math.hypot(x, y) <= RADIUS;
const dashedRing: Shape = (x, y) => {
  const turn = ((Math.atan2(y, x) + Math.PI) / (2 * Math.PI)) * DASHES;
  return ring(x, y) && turn % 1 < 0.55;
};
const bittenDisc: Shape = (x, y) => disc(x, y) && !(Math.abs(y) <= 1.2 && x > -1);

/** By the name of the state's symbol. */
const SHAPES: Record<string, Shape> = {
  "circle.dotted": dashedRing,
  "checkmark.circle.fill": disc,
  "questionmark.circle.fill": bittenDisc,
  "exclamationmark.circle.fill": bittenDisc,
};

export function trayImage(symbol: string, platform = process.platform): TrayImage {
  const shape = SHAPES[symbol] ?? ring;
  const side = SIZE * SCALE;
  const alpha = new Uint8Array(side * side);
  for (let pixel = 0; pixel < alpha.length; pixel++) {
    const column = pixel % side;
    const row = Math.floor(pixel / side);
    let lit = 0;
    for (let sample = 0; sample < SAMPLES ** 2; sample++) {
      const across = ((sample % SAMPLES) + 0.5) / SAMPLES;
      const down = (Math.floor(sample / SAMPLES) + 0.5) / SAMPLES;
      if (shape((column + across) / SCALE - CENTRE, (row + down) / SCALE - CENTRE)) lit++;
    }
    alpha[pixel] = Math.round((lit / SAMPLES ** 2) * 255);
  }
  // macOS draws it in the colour of its menu bar.
  return { size: SIZE, scale: SCALE, alpha, template: platform === "darwin" };
}
