/*
 * Builds Office packages and PDFs in memory, writing the ZIP and PDF structures by hand. Each
 * Office builder returns a plain list of parts, which a caller can extend before packParts turns
 * it into an archive. The builders share contentTypes and relations, whose ids follow list order
 * and must match the r:id values in the XML. Texts are inserted without escaping, so callers must
 * pass what is valid in XML or in a PDF string.
 */
import { crc32, deflateRawSync } from "node:zlib";

/**
 * Claims change what the headers say and leave the data as it is. A localName goes into the local
 * header alone, so that the two names of a part can disagree.
 */
export interface PackedPart {
  name: string;
  data: string | Buffer;
  /** False values for fields in both headers. */
  claims?: { crc?: number; expanded?: number; flags?: number; localName?: string; extra?: Buffer };
}

/** An Office file as programs write it, with every second part compressed. */
export function packParts(parts: readonly PackedPart[], comment = ""): Buffer {
  const locals: Buffer[] = [];
  const directory: Buffer[] = [];
  // Where the next local header begins, counted from the start of the file.
  let offset = 0;
  for (const [index, { name, data, claims = {} }] of parts.entries()) {
    const bytes = Buffer.from(data);
    const isDeflated = index % 2 === 0;
    const packed = isDeflated ? deflateRawSync(bytes) : bytes;
    // The true values, unless a claim replaces them. The checksum covers the bytes before
    // compression, as ZIP requires.
    const { crc = crc32(bytes), expanded = bytes.length, flags = 0, extra = Buffer.alloc(0) } = claims;
    // These 24 bytes are the same in the local and the central header: flags, method, a zero time
    // and date, checksum, both sizes, and the lengths of name and extra field. The name length
    // comes from the true name, so a localName must have as many bytes.
    const shared = Buffer.alloc(24);
    shared.writeUInt16LE(flags, 0);
    shared.writeUInt16LE(isDeflated ? 8 : 0, 2);
    shared.writeUInt32LE(crc, 8);
    shared.writeUInt32LE(packed.length, 12);
    shared.writeUInt32LE(expanded, 16);
    shared.writeUInt16LE(Buffer.byteLength(name), 20);
    shared.writeUInt16LE(extra.length, 22);
    const local = [
      number(0x04034b50),
      number(20, 2),
      shared,
      Buffer.from(claims.localName ?? name),
      extra,
      packed,
    ];
    const rest = Buffer.alloc(14);
    // Points back to the part's local header, so it must be written before offset moves on.
    rest.writeUInt32LE(offset, 10);
    directory.push(number(0x02014b50), number(20, 2), number(20, 2), shared, rest, Buffer.from(name), extra);
    locals.push(...local);
    offset += Buffer.concat(local).length;
  }
  const central = Buffer.concat(directory);
  const count = number(parts.length, 2);
  // The end record: zero disk numbers, the count twice, then the size and place of the directory,
  // which begins where the last part ended. The comment's length is counted in characters, so the
  // comment must be ASCII.
  const end = [number(0x06054b50), number(0), count, count, number(central.length), number(offset)];
  return Buffer.concat([...locals, central, ...end, number(comment.length, 2), Buffer.from(comment)]);
}

/**
 * Little-endian, as ZIP stores its numbers: number(20, 2) gives the bytes 0x14 0x00. A value that
 * does not fit throws.
 */
function number(value: number, bytes = 4): Buffer {
  const buffer = Buffer.alloc(bytes);
  buffer.writeUIntLE(value, 0, bytes);
  return buffer;
}

const OFFICE = "http://schemas.openxmlformats.org";
const TYPE = "application/vnd.openxmlformats-officedocument";
const XML = '<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\n';

/**
 * Types are given in short form: "spreadsheetml.worksheet" gets the common prefix and the "+xml"
 * ending here.
 */
function contentTypes(parts: Record<string, string>): PackedPart {
  const overrides = Object.entries(parts).map(
    ([name, type]) => `<Override PartName="/${name}" ContentType="${TYPE}.${type}+xml"/>`,
  );
  const data = `${XML}<Types xmlns="${OFFICE}/package/2006/content-types"><Default Extension="rels" ContentType="application/vnd.openxmlformats-package.relationships+xml"/><Default Extension="xml" ContentType="application/xml"/>${overrides.join("")}</Types>`;
  return { name: "[Content_Types].xml", data };
}

/**
 * The name follows from the source: "xl/workbook.xml" gives "xl/_rels/workbook.xml.rels", and the
 * empty source gives "_rels/.rels", which belongs to the whole package.
 */
function relations(source: string, targets: [type: string, target: string][]): PackedPart {
  const list = targets.map(
    ([type, target], index) =>
      `<Relationship Id="rId${index + 1}" Type="${OFFICE}/officeDocument/2006/relationships/${type}" Target="${target}"/>`,
  );
  // Without a slash lastIndexOf gives -1, so the folder is empty.
  const at = source.lastIndexOf("/") + 1;
  return {
    name: `${source.slice(0, at)}_rels/${source.slice(at)}.rels`,
    data: `${XML}<Relationships xmlns="${OFFICE}/package/2006/relationships">${list.join("")}</Relationships>`,
  };
}

export const wordParts = (text: string): PackedPart[] => [
  contentTypes({ "word/document.xml": "wordprocessingml.document.main" }),
  relations("", [["officeDocument", "word/document.xml"]]),
  {
    name: "word/document.xml",
    data: `${XML}<w:document xmlns:w="${OFFICE}/wordprocessingml/2006/main"><w:body><w:p><w:r><w:t>${text}</w:t></w:r></w:p></w:body></w:document>`,
  },
];

/** A sheet; texts that begin with "=" are formulas without a stored result. */
export const sheetParts = (rows: readonly (readonly (string | number)[])[]): PackedPart[] => {
  const cells = rows.map((row, index) => {
    const list = row.map((value, column) => {
      // One letter for each column, so a row can have at most 26 values. The second value of the
      // first row is at B1.
      const place = `${String.fromCharCode(65 + column)}${index + 1}`;
      if (typeof value === "number") return `<c r="${place}"><v>${value}</v></c>`;
      if (value.startsWith("=")) return `<c r="${place}"><f>${value.slice(1)}</f></c>`;
      return `<c r="${place}" t="inlineStr"><is><t>${value}</t></is></c>`;
    });
    return `<row r="${index + 1}">${list.join("")}</row>`;
  });
  const main = `xmlns="${OFFICE}/spreadsheetml/2006/main"`;
  return [
    contentTypes({
      "xl/workbook.xml": "spreadsheetml.sheet.main",
      "xl/worksheets/sheet1.xml": "spreadsheetml.worksheet",
    }),
    relations("", [["officeDocument", "xl/workbook.xml"]]),
    relations("xl/workbook.xml", [["worksheet", "worksheets/sheet1.xml"]]),
    {
      name: "xl/workbook.xml",
      data: `${XML}<workbook ${main} xmlns:r="${OFFICE}/officeDocument/2006/relationships"><sheets><sheet name="Março" sheetId="1" r:id="rId1"/></sheets></workbook>`,
    },
    {
      name: "xl/worksheets/sheet1.xml",
      data: `${XML}<worksheet ${main}><sheetData>${cells.join("")}</sheetData></worksheet>`,
    },
  ];
};

/** A sheet with a chart beside its cells, which has this plot. */
export const chartParts = (rows: Parameters<typeof sheetParts>[0], plot: string): PackedPart[] => {
  const sheet = "xl/worksheets/sheet1.xml";
  const drawing = "xl/drawings/drawing1.xml";
  const spaces = `xmlns:c="${OFFICE}/drawingml/2006/chart" xmlns:r="${OFFICE}/officeDocument/2006/relationships"`;
  // Columns and rows count from zero here, so the chart begins at cell D2.
  const place = "<from><col>3</col><colOff>0</colOff><row>1</row><rowOff>0</rowOff></from>";
  // The replacement puts the drawing before the closing tag, which $& then restores. sheetParts
  // gives the sheet no relations, so rId1 is free for the drawing.
  return [
    ...sheetParts(rows).map(({ name, data }) => ({
      name,
      data:
        name === sheet ? String(data).replace("</worksheet>", `<drawing ${spaces} r:id="rId1"/>$&`) : data,
    })),
    relations(sheet, [["drawing", "../drawings/drawing1.xml"]]),
    relations(drawing, [["chart", "/xl/charts/chart1.xml"]]),
    {
      name: drawing,
      data: `${XML}<wsDr ${spaces}><oneCellAnchor>${place}<ext cx="4572000" cy="2743200"/><graphicFrame><c:chart r:id="rId1"/></graphicFrame></oneCellAnchor></wsDr>`,
    },
    {
      name: "xl/charts/chart1.xml",
      data: `${XML}<c:chartSpace ${spaces}><c:chart><c:plotArea>${plot}</c:plotArea></c:chart></c:chartSpace>`,
    },
  ];
};

/** One slide for each text. */
export const slideParts = (texts: readonly string[]): PackedPart[] => {
  const spaces = `xmlns:a="${OFFICE}/drawingml/2006/main" xmlns:p="${OFFICE}/presentationml/2006/main" xmlns:r="${OFFICE}/officeDocument/2006/relationships"`;
  const group = '<p:nvGrpSpPr><p:cNvPr id="1" name=""/><p:cNvGrpSpPr/><p:nvPr/></p:nvGrpSpPr><p:grpSpPr/>';
  const slides = texts.map((text, index) => ({
    name: `ppt/slides/slide${index + 1}.xml`,
    data: `${XML}<p:sld ${spaces}><p:cSld><p:spTree>${group}<p:sp><p:nvSpPr><p:cNvPr id="2" name="t"/><p:cNvSpPr txBox="1"/><p:nvPr/></p:nvSpPr><p:spPr><a:xfrm><a:off x="914400" y="914400"/><a:ext cx="7315200" cy="1828800"/></a:xfrm><a:prstGeom prst="rect"><a:avLst/></a:prstGeom></p:spPr><p:txBody><a:bodyPr/><a:p><a:r><a:rPr lang="en-US" sz="3200"/><a:t>${text}</a:t></a:r></a:p></p:txBody></p:sp></p:spTree></p:cSld></p:sld>`,
  }));
  // The format allows slide ids from 256 on. The rId numbers run like those that relations assigns
  // to the same list.
  const ids = slides.map((_, index) => `<p:sldId id="${256 + index}" r:id="rId${index + 1}"/>`);
  // Targets are relative to the presentation's folder, so slice(4) drops "ppt/" from each slide's
  // name.
  return [
    contentTypes({
      "ppt/presentation.xml": "presentationml.presentation.main",
      ...Object.fromEntries(slides.map(({ name }) => [name, "presentationml.slide"])),
    }),
    relations("", [["officeDocument", "ppt/presentation.xml"]]),
    relations(
      "ppt/presentation.xml",
      slides.map(({ name }) => ["slide", name.slice(4)]),
    ),
    {
      name: "ppt/presentation.xml",
      data: `${XML}<p:presentation ${spaces}><p:sldIdLst>${ids.join("")}</p:sldIdLst><p:sldSz cx="9144000" cy="5143500"/></p:presentation>`,
    },
    ...slides,
  ];
};

/** A PDF with one line of text on each page, and additional bytes. */
export function pdfFile(pages: readonly string[], ballast = Buffer.alloc(0)): Buffer {
  // Objects 1 to 3 are the catalog, the page tree and the font. Pages and their contents then
  // alternate, so two pages are objects 4 and 6, with contents in 5 and 7.
  const kids = pages.map((_, index) => `${4 + index * 2} 0 R`).join(" ");
  const objects: (string | Buffer)[] = [
    "<</Type/Catalog/Pages 2 0 R>>",
    `<</Type/Pages/Kids[${kids}]/Count ${pages.length}>>`,
    "<</Type/Font/Subtype/Type1/BaseFont/Helvetica/Encoding/WinAnsiEncoding>>",
  ];
  for (const [index, text] of pages.entries()) {
    // The stream's length is taken from this string in characters, so the text must be ASCII.
    const drawing = `BT /F1 24 Tf 72 700 Td (${text}) Tj ET`;
    const resources = "/Resources<</Font<</F1 3 0 R>>>>";
    objects.push(
      `<</Type/Page/Parent 2 0 R/MediaBox[0 0 595 842]${resources}/Contents ${5 + index * 2} 0 R>>`,
      `<</Length ${drawing.length}>>stream\n${drawing}\nendstream`,
    );
  }
  // No other object refers to this stream, so it adds size without changing a page.
  const stream = [`<</Length ${ballast.length}>>stream\n`, ballast, "\nendstream"];
  objects.push(Buffer.concat(stream.map((piece) => Buffer.from(piece))));
  const file: Buffer[] = [Buffer.from("%PDF-1.7\n")];
  let size = file[0]?.length ?? 0;
  const places = objects.map((object, index) => {
    // Taken before the object is added: the first one starts at 9, right after the header line.
    const place = size;
    const text = Buffer.concat([
      Buffer.from(`${index + 1} 0 obj`),
      Buffer.from(object),
      Buffer.from("endobj\n"),
    ]);
    file.push(text);
    size += text.length;
    // Entries of the table must have exactly 20 bytes, which the space before the line break
    // completes.
    return `${String(place).padStart(10, "0")} 00000 n \n`;
  });
  // Counts one more than the objects, for the free entry 0 that opens the table.
  const table = `xref\n0 ${objects.length + 1}\n0000000000 65535 f \n${places.join("")}`;
  // With the last object added, size is the offset at which the table begins, and startxref has to
  // name it.
  file.push(
    Buffer.from(`${table}trailer<</Size ${objects.length + 1}/Root 1 0 R>>\nstartxref\n${size}\n%%EOF\n`),
  );
  return Buffer.concat(file);
}
