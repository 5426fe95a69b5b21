/**
 * This page has no origin of its own, so no worker starts from its address. One from a blob may import the served
 * script; what arrives before that has loaded is kept for it.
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
