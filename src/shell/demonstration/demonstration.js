// What a page can do through its bridge, for trying and measuring by hand, in tests and in the bench.
const port = globalThis.port;

/** Measures requests a second, with `many` at the same time and `size` characters in each direction. */
globalThis.measure = async (many, size, time = 1000) => {
  const value = "x".repeat(size);
  const start = performance.now();
  let count = 0;
  const ask = async () => {
    while (performance.now() - start < time) {
      await port.request("echo", value);
      count++;
    }
  };
  await Promise.all(Array.from({ length: many }, ask));
  return (count / (performance.now() - start)) * 1000;
};

document.getElementById("measure").addEventListener("click", async () => {
  document.getElementById("result").textContent =
    `${Math.round(await globalThis.measure(16, 1000))} a second`;
});
port.send("usable");
