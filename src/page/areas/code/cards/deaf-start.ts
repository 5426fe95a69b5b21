import { useRef } from "preact/hooks";

/** Keys and clicks in this time were meant for something else. */
const DEAF_MS = 400;

/** Ignores an action in the first moment after its card has appeared. */
export function useDeafStart(): <Values extends unknown[]>(
  act: (...values: Values) => void,
) => (...values: Values) => void {
  const appeared = useRef(performance.now());
  return (act) =>
    (...values) => {
      if (performance.now() - appeared.current >= DEAF_MS) act(...values);
    };
}
