import { deflateRawSync } from "node:zlib";

export interface PackedFile {
  name: string;
  text: string;
  /** Marks the file as a symbolic link, as Unix programs do. */
  isLink?: boolean;
}

/** An archive of a few small files. Every second one is compressed, since readers must support both. */
export function zipArchive(files: readonly PackedFile[]): Buffer {
  const locals: Buffer[] = [];
  const directory: Buffer[] = [];
  let offset = 0;
  for (const [index, { name, text, isLink }] of files.entries()) {
    const method = index % 2 === 0 ? 8 : 0;
    const path = Buffer.from(name);
    const data = method === 8 ? deflateRawSync(text) : Buffer.from(text);
    const local = Buffer.alloc(30);
    local.writeUInt32LE(0x04034b50);
    local.writeUInt16LE(path.length, 26);
    const central = Buffer.alloc(46);
    central.writeUInt32LE(0x02014b50);
    central.writeUInt16LE(method, 10);
    central.writeUInt32LE(data.length, 20);
    central.writeUInt32LE(Buffer.byteLength(text), 24);
    central.writeUInt16LE(path.length, 28);
    central.writeUInt32LE(isLink ? 0xa000_0000 : 0, 38);
    central.writeUInt32LE(offset, 42);
    locals.push(local, path, data);
    directory.push(central, path);
    offset += local.length + path.length + data.length;
  }
  const end = Buffer.alloc(22);
  end.writeUInt32LE(0x06054b50);
  end.writeUInt16LE(files.length, 10);
  end.writeUInt32LE(offset, 16);
  return Buffer.concat([...locals, ...directory, end]);
}
