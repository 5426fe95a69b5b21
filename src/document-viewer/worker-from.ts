/**
 * Starts a worker from a script. This page has no origin, so a worker can't start from an address directly; one from
 * a blob can import the script. Messages that arrive before that is loaded are kept.
 */
export function workerFrom(name: string): Worker {
  const address = JSON.stringify(new URL(name, document.baseURI).href);
  const source = `const early = [];
const keep = (event) => { early.push(event); event.stopImmediatePropagation(); };
addEventListener("message", keep);
import(${address}).then(() => {
  removeEventListener("message", keep);
  for (const { data, ports } of early) dispatchEvent(new MessageEvent("message", { data, ports }));
});`;
  const blob = URL.createObjectURL(new Blob([source], { type: "text/javascript" }));
  const worker = new Worker(blob);
  URL.revokeObjectURL(blob);
  return worker;
}
