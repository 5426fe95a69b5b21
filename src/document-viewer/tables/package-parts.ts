const END_SIGNATURE = 0x06054b50;
const END_BYTES = 22;
const CENTRAL_BYTES = 46;
const LOCAL_BYTES = 30;
const DEFLATED = 8;

interface PackageParts {
  names: string[];
  read(name: string): Promise<string | undefined>;
}

/** Reads the parts of an Office file as texts. The host has checked the archive. */
export function packageParts(bytes: ArrayBuffer): PackageParts {
  const view = new DataView(bytes);
  let end = bytes.byteLength - END_BYTES;
  while (end > 0 && view.getUint32(end, true) !== END_SIGNATURE) end--;
  const places = new Map<string, number>();
  let at = view.getUint32(end + 16, true);
  for (let count = view.getUint16(end + 10, true); count > 0; count--) {
    const [name, extra, comment] = [28, 30, 32].map((field) => view.getUint16(at + field, true));
    const start = at + CENTRAL_BYTES;
    places.set(new TextDecoder().decode(new Uint8Array(bytes, start, name)), at);
    at = start + (name ?? 0) + (extra ?? 0) + (comment ?? 0);
  }
  const read = async (name: string) => {
    const entry = places.get(name);
    if (entry === undefined) return undefined;
    const local = view.getUint32(entry + 42, true);
    const start = local + LOCAL_BYTES + view.getUint16(local + 26, true) + view.getUint16(local + 28, true);
    const data = new Blob([new Uint8Array(bytes, start, view.getUint32(entry + 20, true))]);
    const isDeflated = view.getUint16(entry + 10, true) === DEFLATED;
    const stream = isDeflated
      ? data.stream().pipeThrough(new DecompressionStream("deflate-raw"))
      : data.stream();
    return new Response(stream).text();
  };
  return { names: [...places.keys()], read };
}
