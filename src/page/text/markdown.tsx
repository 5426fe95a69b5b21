import type { Token, Tokens } from "marked";
import type { ComponentChildren } from "preact";
import { useLayoutEffect, useMemo, useRef, useState } from "preact/hooks";
import { cutText } from "../../shared/text/cut-text.ts";
import { text } from "../language.ts";
import { useCopy } from "../ui/copy.ts";
import { InnerButton } from "../ui/inner-button.tsx";
import { NOTHING_READ, type Reading, readBlocks, readOn } from "./blocks.ts";
import { CodeLine, useCodeLines } from "./code.tsx";
import type { Run } from "./code-lines.ts";
import { CodeSpan, DocumentLink } from "./document-link.tsx";
import { drawable } from "./drawable.ts";

interface MarkdownProps {
  text: string;
  growing?: boolean;
}

/** Renders an answer of the agent. HTML but for line breaks is shown as text, and nothing in it can load anything. */
export function Markdown({ text: whole, growing = false }: MarkdownProps) {
  const [isWhole, setWhole] = useState(false);
  const source = isWhole ? whole : cutText(whole, DRAWN_AT_FIRST);
  const reading = useRef<Reading>(NOTHING_READ);
  // A finished answer is read again as a whole, since links may be defined at its end.
  reading.current = useMemo(() => {
    const unified = source.replace(/\r\n?/g, "\n");
    return growing ? readOn(reading.current, unified) : readBlocks(unified);
  }, [source, growing]);
  return (
    <>
      {drawMany(reading.current.blocks.filter(isSeen), drawInOrder, inBlocks)}
      {source.length < whole.length && (
        <button type="button" class="button" data-inner tabIndex={-1} onClick={() => setWhole(true)}>
          {text("Mostrar o resto do texto", "Show the rest of the text")}
        </button>
      )}
    </>
  );
}

/** Longer texts, such as a log on one line, are cut at first: rendering them would block the window for seconds. */
export const DRAWN_AT_FIRST = 200_000;

/** So many blocks, rows, items or lines are rendered together. */
const GROUP = 20;

/** Renders parts in groups, so that in a long growing text only the last group is rendered again. */
function drawMany<T>(parts: readonly T[], draw: DrawPart<T>, wrap?: Wrap): ComponentChildren {
  return Array.from({ length: Math.ceil(parts.length / GROUP) }, (_, index) => (
    <Group
      key={index}
      parts={parts.slice(index * GROUP, (index + 1) * GROUP)}
      draw={draw as DrawPart<unknown>}
      wrap={wrap}
    />
  ));
}

type DrawPart<T> = (part: T, index: number) => ComponentChildren;
type Wrap = (group: ComponentChildren) => ComponentChildren;

interface GroupProps {
  parts: readonly unknown[];
  draw: DrawPart<unknown>;
  wrap?: Wrap | undefined;
}

/** Not rendered again while its parts are the same. */
function Group({ parts, draw, wrap = (group) => group }: GroupProps) {
  const drawn = useRef<{ parts: readonly unknown[]; drawing: ComponentChildren } | null>(null);
  const before = drawn.current?.parts;
  const isSame = before?.length === parts.length && parts.every((part, index) => part === before[index]);
  if (!isSame) drawn.current = { parts, drawing: wrap(parts.map(draw)) };
  return drawn.current?.drawing;
}

const isSeen = (block: Token) => block.type !== "space";
const drawInOrder = (block: Token, index: number) => <Block key={index} block={block} />;
const inBlocks: Wrap = (blocks) => <div class="blocks">{blocks}</div>;

function Block({ block }: { block: Token }) {
  return useMemo(() => drawBlock(block), [block]);
}

function drawBlock(token: Token): ComponentChildren {
  switch (token.type) {
    case "heading": {
      const { depth, tokens } = token as Tokens.Heading;
      // The request above is a heading of the second level.
      const Heading = `h${Math.min(6, depth + 2)}` as "h3";
      return <Heading dir="auto">{drawInline(tokens)}</Heading>;
    }
    case "paragraph":
      return <p dir="auto">{drawGrowing((token as Tokens.Paragraph).tokens)}</p>;
    case "code": {
      const { text: code, lang } = token as Tokens.Code;
      return <CodeBlock code={code} language={lang?.split(/[\s,{]/)[0] ?? ""} />;
    }
    case "blockquote":
      return <blockquote>{(token as Tokens.Blockquote).tokens.map(drawBlock)}</blockquote>;
    case "list":
      return drawList(token as Tokens.List);
    case "table":
      return drawTable(token as Tokens.Table);
    case "hr":
      return <hr />;
    case "space":
      return null;
    case "def":
      // A footnote looks like the definition of a link, but its text has to be shown.
      return isFootnote(token) ? <p dir="auto">{token.raw.trim()}</p> : null;
    case "text":
      return <p dir="auto">{drawInlineOf(token)}</p>;
    default:
      return <p>{token.raw.trim()}</p>;
  }
}

const isFootnote = (token: Token) => token.raw.trimStart().startsWith("[^");

function drawList({ ordered, start, items }: Tokens.List) {
  const entries = drawMany(items, (item, index) => (
    <li key={index} class={item.task ? "task" : undefined} dir="auto">
      {item.tokens.map((token) =>
        token.type === "text"
          ? drawInlineOf(token)
          : token.type === "checkbox"
            ? drawSpan(token)
            : drawBlock(token),
      )}
    </li>
  ));
  return ordered ? <ol start={Number(start) || 1}>{entries}</ol> : <ul>{entries}</ul>;
}

function drawTable({ header, rows }: Tokens.Table) {
  return (
    <div class="table">
      <table>
        <thead>
          <tr>
            {header.map((cell, column) => (
              <th key={column} dir="auto" style={alignment(cell)}>
                {drawInline(cell.tokens)}
              </th>
            ))}
          </tr>
        </thead>
        {drawMany(rows, drawRow, inBody)}
      </table>
    </div>
  );
}

const drawRow = (row: readonly Tokens.TableCell[], index: number) => (
  <tr key={index}>
    {row.map((cell, column) => (
      <td key={column} dir="auto" style={alignment(cell)}>
        {drawInline(cell.tokens)}
      </td>
    ))}
  </tr>
);

const inBody: Wrap = (rows) => <tbody>{rows}</tbody>;

const alignment = ({ align }: Tokens.TableCell) => (align ? { textAlign: align } : undefined);

function drawInlineOf(token: Token): ComponentChildren {
  if ("tokens" in token && token.tokens) return drawInline(token.tokens);
  return "text" in token ? withoutEntities(String(token.text)) : token.raw;
}

const ENTITIES = new Map([
  ["amp", "&"],
  ["lt", "<"],
  ["gt", ">"],
  ["quot", '"'],
  ["#39", "'"],
  ["nbsp", "\u00a0"],
]);

const withoutEntities = (source: string) =>
  source.replace(/&(#39|[a-z]+);/g, (entity, name) => ENTITIES.get(name) ?? entity);

function drawInline(tokens: readonly Token[]): ComponentChildren {
  return tokens.map(drawSpan);
}

/** The end of a growing paragraph. */
function drawGrowing(tokens: readonly Token[]): ComponentChildren {
  const last = tokens.at(-1);
  if (last?.type !== "text" || "tokens" in last) return drawInline(tokens);
  return [
    ...tokens.slice(0, -1).map(drawSpan),
    <Words key="last" text={drawable(String(drawInlineOf(last)))} />,
  ];
}

/** Only appends new text, so that a selection before it stays. */
function Words({ text: words }: { text: string }) {
  const span = useRef<HTMLSpanElement>(null);
  // Only for the first rendering; after that, the effect below changes the text.
  const drawn = useRef(words);
  useLayoutEffect(() => {
    const element = span.current;
    if (!element || element.textContent === words) return;
    const node = element.firstChild;
    if (node instanceof Text && words.startsWith(node.data)) node.appendData(words.slice(node.length));
    else element.textContent = words;
  }, [words]);
  return <span ref={span}>{drawn.current}</span>;
}

function drawSpan(token: Token): ComponentChildren {
  switch (token.type) {
    case "strong":
      return <strong>{drawInlineOf(token)}</strong>;
    case "em":
      return <em>{drawInlineOf(token)}</em>;
    case "del":
      return <del>{drawInlineOf(token)}</del>;
    case "codespan":
      return <CodeSpan code={(token as Tokens.Codespan).text} />;
    case "br":
      return <br />;
    case "checkbox":
      return (
        <input
          type="checkbox"
          checked={(token as Tokens.Checkbox).checked}
          aria-label={(token as Tokens.Checkbox).checked ? text("Feito", "Done") : text("A fazer", "To do")}
          disabled
        />
      );
    case "link":
      if (isFootnote(token)) return token.raw;
      return <Link address={(token as Tokens.Link).href}>{drawInlineOf(token)}</Link>;
    case "image": {
      const { href, text: description } = token as Tokens.Image;
      return <Link address={href}>{description || href}</Link>;
    }
    case "text":
    case "escape":
      return drawInlineOf(token);
    default:
      // In a table's cell, nothing else can break a line.
      return /^<br\s*\/?>$/i.test(token.raw) ? <br /> : token.raw;
  }
}

/** Only addresses and documents that the window can open become links. */
function Link({ address, children }: { address: string; children: ComponentChildren }) {
  if (!/^https?:\/\//i.test(address)) {
    return (
      <DocumentLink path={pathIn(address)}>
        <span title={address}>{children}</span>
      </DocumentLink>
    );
  }
  return (
    <a href={address} target="_blank" rel="noreferrer" title={address} data-inner tabIndex={-1}>
      {children}
    </a>
  );
}

/** A link writes spaces and accents of a path as "%20" and "%C3%A1". */
function pathIn(address: string): string {
  try {
    return decodeURIComponent(address);
  } catch {
    return address;
  }
}

function CodeBlock({ code, language }: { code: string; language: string }) {
  const lines = useCodeLines(code, language);
  const [isCopied, copy] = useCopy();
  return (
    <div class="code-block" style={`--lines: ${lines.length}`}>
      <pre>
        <code>{drawMany(lines, drawLine, together)}</code>
      </pre>
      <InnerButton
        icon={isCopied ? "check" : "copy"}
        name={text("Copiar", "Copy")}
        press={() => copy(code)}
      />
    </div>
  );
}

const drawLine = (runs: readonly Run[], index: number) => (
  <span key={index}>
    <CodeLine runs={runs} />
    {"\n"}
  </span>
);

/** The lines of a group are laid out together, so that in growing code only the last group is laid out again. */
const together: Wrap = (lines) => <span class="lines">{lines}</span>;
