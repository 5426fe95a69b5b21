import { readXml } from "./read-xml.ts";

const END_SIGNATURE = 0x06054b50;
const END_BYTES = 22;
const CENTRAL_BYTES = 46;
const LOCAL_BYTES = 30;
const DEFLATED = 8;

export interface PackageParts {
  read(name: string): Promise<string | undefined>;
  readBytes(name: string): Promise<Blob | undefined>;
  /** The paths of the parts to which a part refers, by the ids that it uses for them. */
  relations(name: string): Promise<Map<string | undefined, string>>;
}

/** Reads the parts of an Office file. The host has checked the archive. */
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
  const open = (name: string) => {
    const entry = places.get(name);
    if (entry === undefined) return undefined;
    const local = view.getUint32(entry + 42, true);
    const start = local + LOCAL_BYTES + view.getUint16(local + 26, true) + view.getUint16(local + 28, true);
    const data = new Blob([new Uint8Array(bytes, start, view.getUint32(entry + 20, true))]);
    const isDeflated = view.getUint16(entry + 10, true) === DEFLATED;
    const stream = isDeflated
      ? data.stream().pipeThrough(new DecompressionStream("deflate-raw"))
      : data.stream();
    return new Response(stream);
  };
  const read = async (name: string) => open(name)?.text();
  const relations = async (name: string) => {
    const folder = name.slice(0, name.lastIndexOf("/") + 1);
    const targets = new Map<string | undefined, string>();
    readXml((await read(`${folder}_rels/${name.slice(folder.length)}.rels`)) ?? "", {
      open: (element, attribute) => {
        if (element !== "Relationship") return;
        targets.set(attribute("Id"), partPath(folder, attribute("Target") ?? ""));
      },
    });
    return targets;
  };
  return { read, readBytes: async (name) => open(name)?.blob(), relations };
}

/** The path may be relative to the package's root, with or without a slash, or to the folder of the part. */
function partPath(folder: string, target: string): string {
  const steps: string[] = [];
  for (const step of (/^(?:\/|xl\/)/.test(target) ? target : folder + target).split("/")) {
    if (step === "..") steps.pop();
    else if (step !== "" && step !== ".") steps.push(step);
  }
  return steps.join("/");
}
