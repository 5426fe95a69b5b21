/*
 * Checks whiteboard data of unknown shape and applies edits to a board. Values pass from the
 * document parser through content and blocks down to small helpers, and a failed check at any
 * depth throws, so a caller gets a complete value or none. Edits are parsed first and then applied
 * to a copy of the board; the result goes through the document parser again and so meets the same
 * rules as any other document. Nothing is saved here, and no state is kept between calls.
 */
import { t } from "../language/ui-language.ts";
import { asArray, asRecord, type JsonRecord } from "../text/json-values.ts";
import { boundedUtf8Size } from "../text/utf8-size.ts";

/**
 * Counts and lengths are checked one by one, but `bytes` bounds them together: 64 blocks of 64000
 * characters would each pass, yet far exceed 262144 bytes.
 */
export const WHITEBOARD_LIMITS = Object.freeze({
  blocks: 64,
  operations: 128,
  nodes: 100,
  edges: 200,
  actors: 32,
  steps: 200,
  /** Limit in characters for one Markdown text. */
  text: 64_000,
  title: 200,
  label: 1000,
  /** Limit for a whole board, and for all operations of one edit, as compact JSON. */
  bytes: 262_144,
});

const MAX_SESSION_ID = 512;
const MAX_KEY = 128;
const MAX_PATH = 2048;
// One below the largest safe integer, so that the next revision is safe too.
export const MAX_WHITEBOARD_REVISION = Number.MAX_SAFE_INTEGER - 1;
const MAX_TIME = 8_640_000_000_000_000;
/**
 * A letter or digit must come first, so an empty key, "-a" and "__proto__" do not match, while
 * "a.b_c-1" does.
 */
export const WHITEBOARD_KEY_PATTERN = "^[a-zA-Z0-9][a-zA-Z0-9._-]*$";
const KEY = new RegExp(WHITEBOARD_KEY_PATTERN);
/**
 * "constructor" and "prototype" match the pattern above, so they need this list. Sequence actors
 * are members of a plain object, where such names can have a meaning of their own.
 */
const REFUSED_KEYS = ["__proto__", "constructor", "prototype"];
/** Control characters that never occur in a text with several lines. */
export const CONTROL_CHARACTERS = /[\u0000-\u0008\u000b\u000c\u000e-\u001f\u007f]/;

interface MarkdownBlock {
  id: string;
  type: "markdown";
  text: string;
}

/** A block that shows the text of a file in the workspace. */
interface CodeBlock {
  id: string;
  type: "code";
  path: string;
  label?: string;
}

export interface FlowNode {
  key: string;
  label: string;
  path?: string;
}

/**
 * `from` and `to` are keys of nodes in the same diagram; both may name the same node.
 */
export interface FlowEdge {
  from: string;
  to: string;
  label?: string;
}

export interface FlowDiagramBlock {
  id: string;
  type: "flow_diagram";
  title: string;
  direction?: "right" | "down";
  nodes: FlowNode[];
  edges: FlowEdge[];
}

/**
 * The label is required here, unlike that of an edge, but it may be empty.
 */
interface SequenceStep {
  from: string;
  to: string;
  label: string;
}

export interface SequenceBlock {
  id: string;
  type: "sequence";
  title: string;
  /** Labels by key. */
  actors: Record<string, string>;
  steps: SequenceStep[];
}

export type WhiteboardBlock = MarkdownBlock | CodeBlock | FlowDiagramBlock | SequenceBlock;

/** The parts of a board that the person or the agent can edit. */
export interface WhiteboardContent {
  title: string;
  blocks: WhiteboardBlock[];
}

export interface WhiteboardDocument extends WhiteboardContent {
  version: 1;
  sessionId: string;
  /** 0 until it is first saved, then increased with every save. */
  revision: number;
  updatedAt: number;
}

/**
 * An upsert replaces the block with the same id in its place, or adds the block at the end when
 * there is none.
 */
export type WhiteboardOperation =
  | { type: "upsert"; block: WhiteboardBlock }
  | { type: "remove"; id: string }
  | { type: "title"; title: string };

type WhiteboardErrorCode = "invalid" | "conflict" | "storage" | "corrupt" | "unavailable" | "cancelled";

export class WhiteboardError extends Error {
  override readonly name = "WhiteboardError";
  readonly code: WhiteboardErrorCode;

  /**
   * Without a message of its own, the error takes the text for its code, looked up when the error
   * is created.
   */
  constructor(code: WhiteboardErrorCode, message = messageOf(code)) {
    super(message);
    this.code = code;
  }
}

// Like all parsers here, answers the value with its known members in a fixed order, or throws the error "invalid".

export function parseWhiteboardDocument(value: unknown): WhiteboardDocument {
  const board = record(value, ["version", "sessionId", "revision", "title", "blocks", "updatedAt"]);
  if (board.version !== 1) throw new WhiteboardError("invalid");
  // The size is measured again with the session id and the other members, so content that just
  // fits by itself can still be refused as a document.
  return withinBytes({
    version: 1,
    sessionId: parseWhiteboardSessionId(board.sessionId),
    revision: parseWhiteboardRevision(board.revision),
    updatedAt: wholeNumber(board.updatedAt, MAX_TIME),
    ...parseWhiteboardContent({ title: board.title, blocks: board.blocks }),
  });
}

export function parseWhiteboardContent(value: unknown): WhiteboardContent {
  const content = record(value, ["title", "blocks"]);
  const blocks = list(content.blocks, WHITEBOARD_LIMITS.blocks).map(parseWhiteboardBlock);
  // Edits find a block by its id; of two blocks with the same id, the map in
  // applyWhiteboardOperations would keep only the last.
  requireDistinct(blocks.map((block) => block.id));
  return withinBytes({ title: line(content.title, WHITEBOARD_LIMITS.title), blocks });
}

export function parseWhiteboardBlock(value: unknown): WhiteboardBlock {
  // The type decides which members are permitted, so a "markdown" block with a `path` is refused.
  // A value that is not an object has no type and ends in the default case.
  switch (asRecord(value)?.type) {
    case "markdown": {
      const { id, text } = record(value, ["id", "type", "text"]);
      return { id: key(id), type: "markdown", text: multiLine(text, WHITEBOARD_LIMITS.text) };
    }
    case "code": {
      const { id, path, label } = record(value, ["id", "type", "path", "label"]);
      return { id: key(id), type: "code", path: parseWhiteboardPath(path), ...optionalLabel(label) };
    }
    case "flow_diagram":
      return parseFlowDiagram(record(value, ["id", "type", "title", "direction", "nodes", "edges"]));
    case "sequence":
      return parseSequence(record(value, ["id", "type", "title", "actors", "steps"]));
    default:
      throw new WhiteboardError("invalid");
  }
}

export function parseWhiteboardOperations(value: unknown): WhiteboardOperation[] {
  const operations = list(value, WHITEBOARD_LIMITS.operations).map(parseOperation);
  // An empty edit would change nothing and still raise the revision.
  if (operations.length === 0) throw new WhiteboardError("invalid");
  return withinBytes(operations);
}

export function parseWhiteboardSessionId(value: unknown): string {
  return trimmedLine(value, MAX_SESSION_ID);
}

export function parseWhiteboardRevision(value: unknown): number {
  return wholeNumber(value, MAX_WHITEBOARD_REVISION);
}

/** The relative path of a file in the workspace, without "." and ".." in it. */
export function parseWhiteboardPath(value: unknown): string {
  const path = trimmedLine(value, MAX_PATH);
  // Splitting turns a leading, trailing or double slash into an empty part: "/a" gives "" and "a".
  // Refusing backslashes and colons keeps out other separators and drive letters, as in "c:/a".
  if (/[\\:]/.test(path) || path.split("/").some((part) => part === "" || part === "." || part === "..")) {
    throw new WhiteboardError("invalid");
  }
  return path;
}

export function emptyWhiteboard(sessionId: string): WhiteboardDocument {
  return { version: 1, sessionId, revision: 0, updatedAt: 0, title: "", blocks: [] };
}

/**
 * The board after these operations, with the next revision; throws the error "invalid" when the result would break a
 * rule.
 */
export function applyWhiteboardOperations(
  board: WhiteboardDocument,
  operations: readonly WhiteboardOperation[],
  now = Date.now(),
): WhiteboardDocument {
  let { title } = board;
  // A map, since replacing a value keeps its place.
  const blocks = new Map(board.blocks.map((block) => [block.id, block]));
  // Order matters: removing a block and then upserting the same id moves it to the end, while an
  // upsert alone keeps its place. Removing an unknown id does nothing.
  for (const operation of operations) {
    if (operation.type === "title") title = operation.title;
    else if (operation.type === "remove") blocks.delete(operation.id);
    else blocks.set(operation.block.id, operation.block);
  }
  // The spread carries over the version and session id, and the caller's board stays as it was.
  const next = {
    ...board,
    revision: board.revision + 1,
    updatedAt: now,
    title,
    blocks: [...blocks.values()],
  };
  // Rules about the whole board can only be checked now: 2 blocks and 63 new ones make 65, over
  // the limit of 64. A board already at the highest revision is refused too, since its next one is
  // out of range.
  return parseWhiteboardDocument(next);
}

function parseFlowDiagram({ id, title, direction, nodes, edges }: JsonRecord): FlowDiagramBlock {
  if (direction !== undefined && direction !== "right" && direction !== "down") {
    throw new WhiteboardError("invalid");
  }
  const parsedNodes = list(nodes, WHITEBOARD_LIMITS.nodes).map((value): FlowNode => {
    const node = record(value, ["key", "label", "path"]);
    return {
      key: key(node.key),
      label: line(node.label, WHITEBOARD_LIMITS.label),
      ...(node.path === undefined ? {} : { path: parseWhiteboardPath(node.path) }),
    };
  });
  // Nodes must be parsed before edges, because this set of their keys is what both ends of an edge
  // are checked against.
  const keys = requireDistinct(parsedNodes.map((node) => node.key));
  if (keys.size === 0) throw new WhiteboardError("invalid");
  return {
    id: key(id),
    type: "flow_diagram",
    title: line(title, WHITEBOARD_LIMITS.title),
    ...(direction === undefined ? {} : { direction }),
    nodes: parsedNodes,
    edges: list(edges, WHITEBOARD_LIMITS.edges).map((value) => {
      const { from, to, label } = record(value, ["from", "to", "label"]);
      return { from: member(from, keys), to: member(to, keys), ...optionalLabel(label) };
    }),
  };
}

function parseSequence({ id, title, actors, steps }: JsonRecord): SequenceBlock {
  // Without a list of members, record() refuses only the reserved names; key() checks the form of
  // the others below.
  const entries = Object.entries(record(actors));
  if (entries.length === 0 || entries.length > WHITEBOARD_LIMITS.actors) throw new WhiteboardError("invalid");
  const labels = entries.map(([name, label]) => [key(name), line(label, WHITEBOARD_LIMITS.label)] as const);
  // An object cannot hold a name twice, so no check for duplicates is needed, unlike with the
  // nodes of a flow diagram.
  const keys = new Set(labels.map(([name]) => name));
  return {
    id: key(id),
    type: "sequence",
    title: line(title, WHITEBOARD_LIMITS.title),
    actors: Object.fromEntries(labels),
    steps: list(steps, WHITEBOARD_LIMITS.steps).map((value) => {
      const { from, to, label } = record(value, ["from", "to", "label"]);
      return { from: member(from, keys), to: member(to, keys), label: line(label, WHITEBOARD_LIMITS.label) };
    }),
  };
}

/**
 * Checks an operation without knowing the board, so the id to remove needs the right form but need
 * not exist.
 */
function parseOperation(value: unknown): WhiteboardOperation {
  switch (asRecord(value)?.type) {
    case "upsert":
      return { type: "upsert", block: parseWhiteboardBlock(record(value, ["type", "block"]).block) };
    case "remove":
      return { type: "remove", id: key(record(value, ["type", "id"]).id) };
    case "title":
      return { type: "title", title: line(record(value, ["type", "title"]).title, WHITEBOARD_LIMITS.title) };
    default:
      throw new WhiteboardError("invalid");
  }
}

/** The value if it is an object with only these keys; without a list, all keys except forbidden ones are allowed. */
function record(value: unknown, keys?: readonly string[]): JsonRecord {
  const found = asRecord(value);
  const isKnown = (name: string) => (keys ? keys.includes(name) : !REFUSED_KEYS.includes(name));
  if (!found || !Object.keys(found).every(isKnown)) throw new WhiteboardError("invalid");
  return found;
}

/**
 * The length is checked before callers parse the items, so an overlong list is refused without
 * work on its contents.
 */
function list(value: unknown, maximum: number): unknown[] {
  const items = asArray(value);
  if (!items || items.length > maximum) throw new WhiteboardError("invalid");
  return items;
}

function key(value: unknown): string {
  const name = line(value, MAX_KEY);
  if (!KEY.test(name) || REFUSED_KEYS.includes(name)) throw new WhiteboardError("invalid");
  return name;
}

/**
 * Finding the value in the set is enough, since the keys in it have already passed key().
 */
function member(value: unknown, keys: ReadonlySet<string>): string {
  if (typeof value !== "string" || !keys.has(value)) throw new WhiteboardError("invalid");
  return value;
}

function requireDistinct(keys: readonly string[]): Set<string> {
  const distinct = new Set(keys);
  if (distinct.size < keys.length) throw new WhiteboardError("invalid");
  return distinct;
}

const optionalLabel = (label: unknown) =>
  label === undefined ? {} : { label: line(label, WHITEBOARD_LIMITS.label) };

/**
 * Tabs and line breaks are refused as well; an empty text passes.
 */
function line(value: unknown, maximum: number): string {
  return textWithout(/[\u0000-\u001f\u007f]/, value, maximum);
}

/**
 * Lets tabs, line feeds and carriage returns through, which line() refuses.
 */
function multiLine(value: unknown, maximum: number): string {
  return textWithout(CONTROL_CHARACTERS, value, maximum);
}

function trimmedLine(value: unknown, maximum: number): string {
  const text = line(value, maximum);
  // Outer spaces are refused, not removed, so the accepted text is exactly the one that was given.
  if (text === "" || text !== text.trim()) throw new WhiteboardError("invalid");
  return text;
}

/**
 * Length counts UTF-16 units, so an emoji can take two or more. The patterns passed in must not
 * have the "g" flag, with which test() would remember a position between calls.
 */
function textWithout(refused: RegExp, value: unknown, maximum: number): string {
  if (typeof value !== "string" || value.length > maximum || refused.test(value)) {
    throw new WhiteboardError("invalid");
  }
  return value;
}

function wholeNumber(value: unknown, maximum: number): number {
  // isInteger also refuses NaN, infinities, fractions and numbers written as strings, which makes
  // the casts after it hold.
  if (!Number.isInteger(value) || (value as number) < 0 || (value as number) > maximum) {
    throw new WhiteboardError("invalid");
  }
  return value as number;
}

function withinBytes<Value>(value: Value): Value {
  // The JSON text is measured, so member names, quotes and escapes count too: a line break in a
  // text takes two bytes.
  if (boundedUtf8Size(JSON.stringify(value), WHITEBOARD_LIMITS.bytes) === null) {
    throw new WhiteboardError("invalid");
  }
  return value;
}

/**
 * There is no default case, so with strict type checks a new code without a message does not
 * compile.
 */
function messageOf(code: WhiteboardErrorCode): string {
  switch (code) {
    case "invalid":
      return t("Conteúdo do quadro inválido.", "Invalid whiteboard content.");
    case "conflict":
      return t(
        "O quadro mudou. Recarregue antes de salvar novamente.",
        "The whiteboard changed. Reload it before saving again.",
      );
    case "storage":
      return t("Não foi possível salvar o quadro.", "Could not save the whiteboard.");
    case "corrupt":
      return t(
        "O quadro salvo está corrompido e não pode ser substituído.",
        "The saved whiteboard is corrupt and cannot be overwritten.",
      );
    case "unavailable":
      return t(
        "O quadro não está disponível para esta conversa.",
        "The whiteboard is unavailable for this conversation.",
      );
    case "cancelled":
      return t("A operação do quadro foi cancelada.", "The whiteboard operation was cancelled.");
  }
}
