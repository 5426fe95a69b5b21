/*
 * Turns the XML of a chart into a plain Chart, or into undefined if a kind is unknown, there are
 * too many series or no values are found. readChart orders the axes first, because each series
 * refers to its axis by position, and reads their details last, because an axis may borrow the
 * number format of a series. Numbers and texts come through pointsOf, either from the copy stored
 * in the chart or from the cells of the workbook. At the end, categories and series are shortened
 * by one common step, so that their positions still match.
 */
import { oneLine } from "../../shared/text/cut-text.ts";
import { type CellRanges, numberOf, type Points } from "./cell-ranges.ts";
import { cellText } from "./cell-text.ts";
import type { Axis, Chart, Series, SeriesKind } from "./drawings.ts";
import { nodeAt, nodesIn, type XmlNode, xmlTree } from "./read-xml.ts";

/** More than a screen has room for. */
const [MAX_SERIES, MAX_DRAWN_POINTS, MAX_POINTS_OF_ALL] = [64, 1000, 20_000];

const KINDS: Record<string, SeriesKind> = {
  ...{ barChart: "bar", bar3DChart: "bar", lineChart: "line", line3DChart: "line" },
  ...{ areaChart: "area", area3DChart: "area", pieChart: "pie", pie3DChart: "pie" },
  ...{ doughnutChart: "doughnut", scatterChart: "scatter", bubbleChart: "bubble", radarChart: "radar" },
};
/**
 * Sides that aren't listed, "r" among them, end up as "right" in readChart.
 */
const SIDES: Record<string, Chart["legend"]> = { t: "top", b: "bottom", l: "left" };

/** What a chart may take from its workbook. */
export interface ChartBook {
  cells: CellRanges;
  startsIn1904: boolean;
  /**
   * If false, pointsOf asks the cells first and takes the stored points only as a fallback.
   */
  hasResults: boolean;
  locale: string;
}

/** What a chart shows; undefined if it can't be drawn. */
export function readChart(xml: string, book: ChartBook): Chart | undefined {
  const chart = nodeAt(xmlTree(xml), "chartSpace/chart");
  const area = nodeAt(chart, "plotArea");
  const plots = area?.children.filter(({ name }) => name.endsWith("Chart")) ?? [];
  // One plot of an unknown kind rejects the whole chart, so that it is never shown in part.
  if (plots.length === 0 || plots.some(({ name }) => !KINDS[name])) return undefined;
  const axisNodes = axesOf(area, plots);
  const series: Series[] = [];
  let categories: string[] = [];
  for (const plot of plots) {
    const nodes = plot.children.filter(({ name }) => name === "ser");
    if (series.length + nodes.length > MAX_SERIES) return undefined;
    for (const node of nodes) {
      const read = readSeries(node, plot, book);
      // The first series that has categories provides them for the whole chart.
      if (categories.length === 0) categories = read.categories;
      const ids = plot.children.filter(({ name }) => name === "axId").map((id) => id.attribute("val"));
      // Place 0 belongs to the categories, so the search skips it. If no axis matches, findIndex
      // gives -1 and the series falls back to 1.
      const axis = axisNodes.findIndex((axis, at) => at > 0 && ids.includes(idOf(axis)));
      series.push({ ...read.series, axis: Math.max(1, axis) });
    }
  }
  const longest = series.reduce((most, { values }) => Math.max(most, values.length), 0);
  if (longest === 0) return undefined;
  // Every step-th place survives, within the limits for one series and for all. With 3 series of
  // up to 2500 values, the limit is 1000 and the step is 3, which leaves 834 points; with 40
  // series, it is 20,000 / 40 = 500 and the step is 5.
  const step = Math.ceil(longest / Math.min(MAX_DRAWN_POINTS, MAX_POINTS_OF_ALL / series.length));
  const isNamed = categories.length > 0;
  // A group of points takes the name of its first one. Without names, the places are counted: 1,
  // 4, 7 for a step of 3.
  categories = Array.from({ length: Math.ceil(longest / step) }, (_, at) =>
    isNamed ? (categories[at * step] ?? "") : String(at * step + 1),
  );
  const axes = axisNodes.map((node, at) =>
    readAxis(node, at > 0 ? series.find(({ axis }) => axis === at) : undefined, book),
  );
  // A lone series lends its name to a chart without a title text, unless the automatic title was
  // deleted.
  const alone = series.length === 1 ? (series[0]?.name ?? "") : "";
  const title =
    textOf(nodeAt(chart, "title"), book) || (isOn(nodeAt(chart, "autoTitleDeleted")) ? "" : alone);
  // For a lone series whose name is already the title, a legend would add nothing. Pies and
  // doughnuts are exempt from this.
  const isRepeated =
    series.length === 1 && title === alone && !["pie", "doughnut"].includes(series[0]?.kind ?? "");
  const legend = isRepeated ? undefined : nodeAt(chart, "legend");
  return {
    ...{ title, categories, axes },
    series: series.map((one) => thinned(one, step)),
    legend: legend && (SIDES[valueAt(legend, "legendPos") ?? ""] ?? "right"),
    isHorizontal: plots.some((plot) => valueAt(plot, "barDir") === "bar"),
    startsIn1904: book.startsIn1904,
  };
}

const valueAt = (node: XmlNode | undefined, path: string) => nodeAt(node, path)?.attribute("val");
const idOf = (axis: XmlNode | undefined) => valueAt(axis, "axId");
/** A flag without a value is set. */
const isOn = (node: XmlNode | undefined) =>
  node !== undefined && !["0", "false"].includes(node.attribute("val") ?? "1");

/** The axis of the categories, and those of the values in use. */
function axesOf(area: XmlNode | undefined, plots: readonly XmlNode[]): XmlNode[] {
  // Axes that no plot refers to are left out, so they can't shift the places that series point to.
  const used = new Set(
    plots.flatMap((plot) =>
      plot.children.filter(({ name }) => name === "axId").map((id) => id.attribute("val")),
    ),
  );
  const axes = (area?.children ?? []).filter(
    (axis) => /^(?:cat|date|val)Ax$/.test(axis.name) && used.has(idOf(axis)),
  );
  // Without a category or date axis, all axes hold values. The horizontal one then takes the first
  // place, and further horizontal ones are dropped below.
  const isScatter = !axes.some(({ name }) => name !== "valAx");
  const isAcross = (axis: XmlNode) => ["b", "t"].includes(valueAt(axis, "axPos") ?? "");
  const first = axes.find((axis) => (isScatter ? isAcross(axis) : axis.name !== "valAx")) ?? axes[0];
  if (!first) return [];
  return [
    first,
    ...axes.filter((axis) => axis !== first && axis.name === "valAx" && !(isScatter && isAcross(axis))),
  ];
}

function readAxis(node: XmlNode, series: Series | undefined, book: ChartBook): Axis {
  const format = nodeAt(node, "numFmt");
  const own = format?.attribute("formatCode") ?? "General";
  // The axis's own format gives way if it is "General", or if it is linked to the source and the
  // series has a format to offer. Stacked shares override both with percentages.
  const isOwn = own !== "General" && !(format?.attribute("sourceLinked") === "1" && series?.format);
  const scaling = nodeAt(node, "scaling");
  return {
    title: textOf(nodeAt(node, "title"), book),
    format: series?.stacking === "shares" ? "0%" : isOwn ? own : (series?.format ?? ""),
    isShown: !isOn(nodeAt(node, "delete")) && valueAt(node, "tickLblPos") !== "none",
    isReversed: valueAt(scaling, "orientation") === "maxMin",
    isLogarithmic: nodeAt(scaling, "logBase") !== undefined,
    hasLines: nodeAt(node, "majorGridlines") !== undefined,
    isOpposite: valueAt(node, "crosses") === "max",
    least: numberOf(valueAt(scaling, "min")) ?? undefined,
    most: numberOf(valueAt(scaling, "max")) ?? undefined,
  };
}

function readSeries(node: XmlNode, plot: XmlNode, book: ChartBook) {
  const kind = KINDS[plot.name] ?? "bar";
  const points = (name: string) => pointsOf(nodeAt(node, name), book);
  // Scatter and bubble charts keep their values under yVal instead of val.
  const [given, across, sizes] = [points("val") ?? points("yVal"), points("xVal"), points("bubbleSize")];
  const values = given?.values ?? [];
  // If no x value is a number, for example because they are texts, the points are placed at 1, 2,
  // 3 and so on.
  const hasPlaces = across?.values.some((value) => value !== null);
  const grouping = valueAt(plot, "grouping");
  const labels = nodeAt(node, "dLbls") ?? nodeAt(plot, "dLbls");
  const style = nodeAt(node, "spPr");
  // Kinds drawn as strokes take their colour from the line first, then from the fill, then from
  // the marker; the others look at the fill alone.
  const isStroke = ["line", "scatter", "radar"].includes(kind);
  const hasLine =
    nodeAt(style, "ln/noFill") === undefined &&
    (kind !== "scatter" || valueAt(plot, "scatterStyle") !== "marker");
  const symbol = valueAt(node, "marker/symbol");
  const pointColors: Series["pointColors"] = [];
  for (const point of node.children) {
    // Without an idx this is NaN, which fails the comparison below. The bound also matters because
    // Array.from later fills all gaps up to the highest index.
    const index = Number(valueAt(point, "idx"));
    if (point.name === "dPt" && index < MAX_DRAWN_POINTS) pointColors[index] = colorOf(nodeAt(point, "spPr"));
  }
  const series: Omit<Series, "axis"> = {
    kind,
    name: textOf(nodeAt(node, "tx"), book),
    values,
    // Without x values, the points are counted.
    across:
      kind === "scatter" || kind === "bubble"
        ? values.map((_, at) => (hasPlaces ? (across?.values[at] ?? null) : at + 1))
        : undefined,
    sizes: sizes?.values,
    stacking: grouping === "stacked" ? "values" : grouping === "percentStacked" ? "shares" : "none",
    color:
      (isStroke ? colorOf(nodeAt(style, "ln")) : undefined) ??
      colorOf(style) ??
      (isStroke ? colorOf(nodeAt(node, "marker/spPr")) : undefined),
    pointColors: Array.from(pointColors),
    hasLine,
    hasMarkers: symbol ? symbol !== "none" : kind === "scatter" || isOn(nodeAt(plot, "marker")),
    isSmooth: isOn(nodeAt(node, "smooth")),
    labels: {
      hasName: isOn(nodeAt(labels, "showCatName")),
      hasValue: isOn(nodeAt(labels, "showVal")),
      hasShare: isOn(nodeAt(labels, "showPercent")),
    },
    format: given?.format ?? "",
  };
  return { series, categories: points("cat")?.texts ?? [] };
}

/** A colour of its own, or the number of one of the theme's. */
function colorOf(style: XmlNode | undefined): string | number | undefined {
  const fill = nodeAt(style, "solidFill");
  const own = valueAt(fill, "srgbClr") ?? "";
  if (/^[0-9a-f]{6}$/i.test(own)) return `#${own}`;
  // Theme colours are counted from 0, so "accent3" gives 2. Other scheme names give undefined,
  // which leaves the choice to the next source.
  const [, accent] = /^accent([1-6])$/.exec(valueAt(fill, "schemeClr") ?? "") ?? [];
  return accent && Number(accent) - 1;
}

/** Keeps one of several points that would share a place on the screen: the one that stands out. */
function thinned(series: Series, step: number): Series {
  const { values, across, sizes } = series;
  const kept: number[] = [];
  let before = 0;
  for (let from = 0; from < values.length; from += step) {
    // A point stands out by its distance from the last kept value; a missing value has distance 0.
    // For 5, 6, 1, 2 and a step of 2, the first group keeps 6, as it is farther from 0, and the
    // second keeps 1, as it is farther from 6. On a tie the earlier point stays.
    const distance = (at: number) => Math.abs((values[at] ?? before) - before);
    let best = from;
    for (let at = from + 1; at < Math.min(from + step, values.length); at++) {
      if (distance(at) > distance(best)) best = at;
    }
    before = values[best] ?? before;
    kept.push(best);
  }
  // The same places are picked from all lists, so each value keeps its x value and size.
  const pick = (list: readonly (number | null)[]) => kept.map((at) => list[at] ?? null);
  return { ...series, values: pick(values), across: across && pick(across), sizes: sizes && pick(sizes) };
}

/** The text of a title or name, which may stand in a cell. */
function textOf(node: XmlNode | undefined, book: ChartBook): string {
  // A title wraps its text in a tx element, while callers pass the tx of a series directly.
  const text = node?.name === "title" ? nodeAt(node, "tx") : node;
  const paragraphs = nodesIn(nodeAt(text, "rich"), "p").map((paragraph) =>
    nodesIn(paragraph, "t")
      .map((run) => run.text)
      .join(""),
  );
  // Rich text comes first, then a plain value, and last the points behind a reference, joined by
  // spaces.
  const own = paragraphs.join(" ") || nodeAt(text, "v")?.text;
  return oneLine(own || (pointsOf(text, book)?.texts.join(" ") ?? ""));
}

/**
 * The points as they are stored. If none are, or if the program that wrote the file computes nothing, those in the
 * cells.
 */
function pointsOf(node: XmlNode | undefined, book: ChartBook): Points | undefined {
  const source = node?.children.find(({ name }) => /(?:Ref|Lit)$/.test(name));
  if (!source) return undefined;
  const reference = nodeAt(source, "f")?.text;
  // Both sources are functions, so the second is read only if the first yields nothing.
  const stored = () => storedPoints(source, book);
  const inCells = () => (reference ? book.cells.read(reference) : undefined);
  return book.hasResults ? (stored() ?? inCells()) : (inCells() ?? stored());
}

function storedPoints(source: XmlNode, book: ChartBook): Points | undefined {
  // Literal points stand in the source itself, those of a reference in its cache.
  const cache = source.name.endsWith("Lit")
    ? source
    : source.children.find(({ name }) => name.endsWith("Cache"));
  const levels = nodesIn(cache, "lvl");
  const format = nodeAt(cache, "formatCode")?.text ?? "";
  const texts: string[] = [];
  const values: (number | null)[] = [];
  const isNumber = source.name.startsWith("num");
  // The innermost level comes first.
  for (const list of levels.length > 0 ? levels : cache ? [cache] : []) {
    const points = list.children.filter(({ name }) => name === "pt");
    if (points.length === 0) continue;
    // The declared count sets the length of the lists, not the number of points present, so gaps
    // remain as empty texts and nulls. It goes to spend before the lists grow.
    const count = Number(valueAt(cache, "ptCount") ?? points.length);
    book.cells.spend(count);
    while (texts.length < count) {
      texts.push("");
      values.push(null);
    }
    for (const point of points) {
      const at = Number(point.attribute("idx"));
      const raw = nodeAt(point, "v")?.text ?? "";
      // Written as a negation so that an index that isn't a number is skipped too.
      if (!(at < count)) continue;
      const value = isNumber ? numberOf(raw) : null;
      const text = value === null ? raw : cellText(raw, "n", point.attribute("formatCode") ?? format, book);
      // Outer levels are put in front of inner ones: "Q1" followed by "North" becomes "North Q1".
      // A place without a point in the outer level keeps its inner text alone.
      texts[at] = texts[at] ? `${text} ${texts[at]}` : text;
      values[at] = value;
    }
  }
  // "General" becomes empty, so that readAxis doesn't take it for a format worth borrowing.
  return texts.length > 0 ? { texts, values, format: format === "General" ? "" : format } : undefined;
}
