import { useRef } from "preact/hooks";

/** What is just being typed or clicked was meant for something else. */
const DEAF_MS = 400;

/** Makes an action do nothing in the first moment after its card appeared. */
export function useDeafStart(): <Values extends unknown[]>(
  act: (...values: Values) => void,
) => (...values: Values) => void {
  const appeared = useRef(performance.now());
  return (act) =>
    (...values) => {
      if (performance.now() - appeared.current >= DEAF_MS) act(...values);
    };
}
