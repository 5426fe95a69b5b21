/*
 * Scans XML parts for content that is too large or malformed, working on tokens as bytes arrive.
 * Bytes are decoded and cut into tags; a start tag updates the namespace bindings, is checked
 * against the limits and joins the stack of open elements, and its end tag undoes this. Text is
 * kept only inside elements that hold cell references, and is checked when they close. Counters
 * and declared pictures go into a budget shared with the other parts, so declarations must be read
 * before the pictures they name. Callers push the pieces in order and then finish once.
 */
import { posix } from "node:path";
import { DOCUMENT_PREVIEW_LIMITS, PreviewFailure } from "../../shared/documents/documents.ts";
import { decodeXml } from "../../shared/documents/xml-text.ts";
import { type Bounds, boundedInteger, checkReferences } from "./cell-references.ts";

const { maxXmlElements, maxXmlTokenBytes, maxSheetCells, maxSheetRows, maxSheetColumns } =
  DOCUMENT_PREVIEW_LIMITS;

/** The limits for all parts of a package together. */
export interface PackageBudget {
  elements: number;
  cells: number;
  /** The sum of the areas used by the worksheets. */
  gridCells: number;
  /** The parts declared as pictures, by name and by extension. */
  imageParts: Set<string>;
  imageExtensions: Set<string>;
}

interface OpenElement {
  name: string;
  local: string;
  namespace: string | undefined;
  /** Namespace bindings to restore after the element. */
  replaced: [prefix: string, namespace: string | undefined][];
}

/** An element whose text contains references to cells. */
interface OpenReference {
  /**
   * The end tag with this local name completes the reference.
   */
  local: string;
  pieces: string[];
  size: number;
}

interface Tag {
  local: string;
  attributes: Map<string, string>;
}

const NAME = "[A-Za-z_][\\w.-]*";
/**
 * Captures the full name, the prefix and the local name: "<x:c r=" gives "x:c", "x" and "c". The
 * lookahead makes sure that the name is complete.
 */
const START_TAG = new RegExp(`^<((?:(${NAME}):)?(${NAME}))(?=[\\s/>])`);
const END_TAG = new RegExp(`^</((?:${NAME}:)?(${NAME}))\\s*>$`);
const ATTRIBUTE = /\s([A-Za-z_][\w.:-]*)\s*=\s*("[^"]*"|'[^']*')/g;
const SPREADSHEET_NAMESPACES = [
  "http://schemas.openxmlformats.org/spreadsheetml/2006/main",
  "http://purl.oclc.org/ooxml/spreadsheetml/main",
];
const STRICT_ATTRIBUTES = ["ref", "sqref", "activeCell", "topLeftCell"];
const LENIENT_ATTRIBUTES = ["fmlaRange", "fmlaLink"];
const REFERENCE_ELEMENTS = ["definedName", "f", "sqref", "FmlaRange", "FmlaLink"];

/**
 * Reads an XML part as a stream and throws for content that could block the viewer. Builds no tree and expands no
 * entities.
 */
export class XmlInspector {
  readonly #part: string;
  readonly #budget: PackageBudget;
  readonly #isWorksheet: boolean;
  readonly #isSpreadsheet: boolean;
  readonly #isChart: boolean;
  /**
   * Keeps a character that is split between two pieces until the rest arrives, and throws for
   * bytes that are not UTF-8.
   */
  readonly #decoder = new TextDecoder("utf-8", { fatal: true });
  /** The beginning of an incomplete token. */
  #rest = "";
  readonly #bindings = new Map<string, string>();
  readonly #open: OpenElement[] = [];
  #reference: OpenReference | undefined;
  #rows = 0;
  /**
   * This class never changes the numbers itself. It hands the same object to the reference checks
   * of a worksheet and multiplies row by column at the end.
   */
  readonly #bounds: Bounds = { row: 0, column: 0 };

  constructor(part: string, budget: PackageBudget) {
    const name = part.toLowerCase();
    this.#part = part;
    this.#budget = budget;
    // Tested on the name in lower case, so "XL/Worksheets/Sheet1.xml" gets the worksheet limits
    // too.
    this.#isWorksheet = /^xl\/worksheets\/[^/]+\.xml$/.test(name);
    this.#isSpreadsheet = name.startsWith("xl/");
    this.#isChart = name.startsWith("xl/charts/");
  }

  push(bytes: Uint8Array): void {
    this.#read(this.#decode(bytes));
  }

  /**
   * Must run once, after the last push: it flushes the decoder, which throws if the bytes stop
   * within a character, and adds the area of this sheet to the package total. A second call would
   * add the area again.
   */
  finish(): void {
    this.#read(this.#decode());
    if (this.#rest !== "" || this.#reference || this.#open.length > 0) throw invalid();
    this.#budget.gridCells += this.#bounds.row * this.#bounds.column;
    if (this.#budget.gridCells > maxSheetCells) throw tooMuch();
  }

  #decode(bytes?: Uint8Array): string {
    try {
      return bytes ? this.#decoder.decode(bytes, { stream: true }) : this.#decoder.decode();
    } catch {
      throw invalid();
    }
  }

  /**
   * Takes the complete tokens and keeps the remainder. After "<row><c r=" the row has been handled
   * and "<c r=" waits, to be scanned again from its start with the next piece.
   */
  #read(text: string): void {
    const all = this.#rest + text;
    let at = 0;
    while (at < all.length) {
      const start = all.indexOf("<", at);
      const end = start < 0 ? all.length : start;
      if (this.#reference && end > at) this.#collect(this.#reference, all.slice(at, end));
      at = end;
      if (start < 0) break;
      const next = this.#tokenEnd(all, start);
      if (next < 0) break;
      const token = all.slice(start, next);
      expectSize(token);
      if (!token.startsWith("<!") && !token.startsWith("<?")) this.#take(token);
      at = next;
    }
    this.#rest = all.slice(at);
    // Without this check, a token that never ends would grow with each piece.
    expectSize(this.#rest);
  }

  /** The position after the token that begins here, or -1 when its end has not arrived. */
  #tokenEnd(text: string, start: number): number {
    if (text[start + 1] === "!") {
      // Nine characters are enough to recognise the longest openings, "<!DOCTYPE" and "<![CDATA[".
      const begins = text.slice(start, start + 9).toUpperCase();
      if (begins.startsWith("<!DOCTYPE") || begins.startsWith("<!ENTITY")) throw invalid();
      if (begins.startsWith("<!--")) return behind(text, "-->", start + 4);
      if (begins === "<![CDATA[") {
        // The contents of CDATA are skipped, so a reference inside it would escape the check of
        // the collected text.
        if (this.#reference) throw new PreviewFailure("unsupported-format");
        return behind(text, "]]>", start + 9);
      }
      // The text may still become one of these.
      if (begins.length < 9 && !begins.includes(">")) return -1;
    }
    // A ">" within quotes does not end the tag: in <f a="x>y"> the scan jumps from the first quote
    // to the second. If the closing quote has not arrived, the token is incomplete.
    for (let at = start + 1; at < text.length; at++) {
      const sign = text.charCodeAt(at);
      if (sign === GREATER) return at + 1;
      if (sign !== DOUBLE_QUOTE && sign !== SINGLE_QUOTE) continue;
      at = text.indexOf(sign === DOUBLE_QUOTE ? '"' : "'", at + 1);
      if (at < 0) return -1;
    }
    return -1;
  }

  #take(token: string): void {
    if (token.startsWith("</")) {
      const [, name, local] = END_TAG.exec(token) ?? [];
      if (name !== undefined && local !== undefined) this.#close(name, local);
      return;
    }
    const [, name, prefix = "", local] = START_TAG.exec(token) ?? [];
    if (name === undefined || local === undefined) return;
    const attributes = new Map<string, string>();
    // Cutting off "<" and the name leaves text that begins with the white space which the pattern
    // requires before each attribute.
    for (const [, attribute = "", value = ""] of token.slice(name.length + 1).matchAll(ATTRIBUTE)) {
      // The map would keep just one of two equal names, and another reader might use the other.
      if (attributes.has(attribute)) throw invalid();
      attributes.set(attribute, value.slice(1, -1));
    }
    // Comes before the lookup of the prefix, because a namespace declared on an element already
    // applies to that element.
    const replaced = this.#bind(attributes);
    const element: OpenElement = { name, local, namespace: this.#bindings.get(prefix), replaced };
    const isEmpty = /\/\s*>$/.test(token);
    // Runs before the element is pushed, so the top of the stack is still its parent.
    this.#check({ local, attributes }, element, isEmpty);
    // An empty element has no end tag that could restore the bindings later.
    if (isEmpty) this.#restore(replaced);
    else this.#open.push(element);
  }

  #close(name: string, local: string): void {
    const element = this.#open.pop();
    // An end tag without an open element, or with another full name including the prefix, makes
    // the part invalid.
    if (element?.name !== name) throw invalid();
    this.#restore(element.replaced);
    if (this.#reference?.local !== local) return;
    const bounds = this.#isWorksheet ? this.#bounds : { row: 0, column: 0 };
    checkReferences(this.#reference.pieces.join(""), bounds, "lenient");
    this.#reference = undefined;
  }

  #collect(reference: OpenReference, text: string): void {
    reference.pieces.push(text);
    reference.size += Buffer.byteLength(text);
    if (reference.size > maxXmlTokenBytes) throw tooMuch();
  }

  #bind(attributes: ReadonlyMap<string, string>): OpenElement["replaced"] {
    const replaced: OpenElement["replaced"] = [];
    for (const [name, value] of attributes) {
      if (name !== "xmlns" && !name.startsWith("xmlns:")) continue;
      // Turns "xmlns:x" into "x"; plain "xmlns" is shorter than six characters and leaves no
      // prefix.
      const prefix = name.slice(6);
      replaced.push([prefix, this.#bindings.get(prefix)]);
      this.#bindings.set(prefix, decodeXml(value));
    }
    return replaced;
  }

  #restore(replaced: OpenElement["replaced"]): void {
    // The order does not matter, since a repeated attribute has been refused and each prefix
    // occurs at most once here.
    for (const [prefix, namespace] of replaced) {
      if (namespace === undefined) this.#bindings.delete(prefix);
      else this.#bindings.set(prefix, namespace);
    }
  }

  #check(tag: Tag, element: OpenElement, isEmpty: boolean): void {
    const { local } = tag;
    const budget = this.#budget;
    if (++budget.elements > maxXmlElements) throw tooMuch();
    // Cells are counted for the whole package, rows for each part. A count equal to the limit
    // still passes.
    if (this.#isWorksheet && local === "c" && ++budget.cells > maxSheetCells) throw tooMuch();
    if (this.#isWorksheet && local === "row" && ++this.#rows > maxSheetRows) throw tooMuch();
    if (this.#isChart && local === "binning") throw new PreviewFailure("unsupported-format");
    recordImageDeclaration(this.#part, tag, budget);
    if (this.#isSpreadsheet) this.#checkCells(tag, element, isEmpty);
  }

  /**
   * Formulas in cells are left out of the reference checks. This needs an "f" directly within a
   * "c" of the same spreadsheet namespace; an "f" elsewhere, such as in a chart, is collected and
   * checked.
   */
  #checkCells({ local, attributes }: Tag, { namespace }: OpenElement, isEmpty: boolean): void {
    const parent = this.#open.at(-1);
    const isCellFormula =
      this.#isWorksheet &&
      local === "f" &&
      parent?.local === "c" &&
      parent.namespace === namespace &&
      SPREADSHEET_NAMESPACES.includes(namespace ?? "");
    if (!isCellFormula) {
      const bounds = () => (this.#isWorksheet ? this.#bounds : { row: 0, column: 0 });
      for (const [name, value] of attributes) {
        // On a cell "r" is a reference such as "B7", but on a row it is a number, which is checked
        // further down.
        const isStrict = STRICT_ATTRIBUTES.includes(name) || (name === "r" && local === "c");
        if (isStrict) checkReferences(value, bounds(), "strict");
        else if (LENIENT_ATTRIBUTES.includes(name)) checkReferences(value, bounds(), "lenient");
      }
      if (!isEmpty && REFERENCE_ELEMENTS.includes(local)) {
        // There is room for one collected reference, so one within another is refused.
        if (this.#reference) throw invalid();
        this.#reference = { local, pieces: [], size: 0 };
      }
    }
    const expect = (name: string, least: number, most: number) => {
      const value = attributes.get(name);
      // A missing attribute is accepted; only a value that is present must lie in the range.
      if (value !== undefined) boundedInteger(value, least, most);
    };
    if (this.#isWorksheet && local === "row") expect("r", 1, maxSheetRows);
    if (this.#isWorksheet && local === "col") {
      expect("min", 1, maxSheetColumns);
      expect("max", 1, maxSheetColumns);
    }
    if (this.#isChart && local === "ptCount") expect("val", 0, maxSheetCells);
    // Points are numbered from zero, so the highest index is one less than the highest count.
    if (this.#isChart && local === "pt") expect("idx", 0, maxSheetCells - 1);
  }
}

const [GREATER, DOUBLE_QUOTE, SINGLE_QUOTE] = [62, 34, 39];

/** Notes the parts that the package declares as pictures, since these will be checked as such. */
function recordImageDeclaration(part: string, { local, attributes }: Tag, budget: PackageBudget): void {
  const value = (name: string) => {
    const raw = attributes.get(name);
    return raw === undefined ? undefined : decodeXml(raw);
  };
  // "Default" declares an extension and "Override" a single part. Extensions are stored in lower
  // case, the form in which they are looked up later.
  if (part === "[Content_Types].xml") {
    if (!/^image\//i.test(value("ContentType") ?? "")) return;
    const extension = value("Extension");
    const name = value("PartName");
    if (local === "Default" && extension !== undefined) budget.imageExtensions.add(extension.toLowerCase());
    if (local === "Override" && name !== undefined)
      budget.imageParts.add(packagePart(name).replace(/^\//, ""));
    return;
  }
  if (local !== "Relationship" || !/\.rels$/i.test(part)) return;
  const target = value("Target");
  // External targets are not parts of the package, so there is no entry to check.
  if (target === undefined || value("TargetMode") === "External") return;
  if (!/\/image$/i.test(value("Type") ?? "")) return;
  const path = packagePart(target);
  // Targets are relative to the folder above "_rels". For "ppt/slides/_rels/slide1.xml.rels" this
  // is "ppt/slides", and the target "../media/image1.png" becomes "ppt/media/image1.png".
  const source = posix.dirname(part).replace(/(^|\/)_rels$/, "");
  budget.imageParts.add(path.startsWith("/") ? path.slice(1) : posix.normalize(posix.join(source, path)));
}

function packagePart(text: string): string {
  try {
    // Entry names are compared literally, so "media/a%20b.png#x" has to become "media/a b.png". A
    // malformed escape throws and makes the part invalid.
    return posix.normalize(decodeURIComponent(text).split("#")[0] ?? "");
  } catch {
    throw invalid();
  }
}

function behind(text: string, end: string, from: number): number {
  const found = text.indexOf(end, from);
  return found < 0 ? -1 : found + end.length;
}

function expectSize(token: string): void {
  // A code unit takes at most three bytes, so short tokens need not be measured.
  if (token.length * 3 > maxXmlTokenBytes && Buffer.byteLength(token) > maxXmlTokenBytes) throw tooMuch();
}

const invalid = () => new PreviewFailure("invalid-format");
const tooMuch = () => new PreviewFailure("resource-limit");
