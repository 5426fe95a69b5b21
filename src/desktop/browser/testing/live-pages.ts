/**
 * Builds pages as strings of HTML that scripts or animations keep in motion, each with a button or
 * link that posts a message to the top window. In livePages every page of the collection gets a
 * title of 0 and a listener that adds one for each message, so a test reads from the title whether
 * a press arrived. The shop and market entries are what the frames load, so their keys must match
 * the paths in the frames.
 */
const buy = `<button onclick="top.postMessage(1, '*')">Comprar</button>`;
/**
 * The same message as the button's, for an anchor. The "#" keeps the click within the document, so
 * the count in the title isn't lost to a new load.
 */
const link = `href="#" onclick="top.postMessage(1, '*')"`;
const price = "<span class=price>31,20</span>";
/**
 * The path has no host, so the frame loads from the origin that serves the outer page. A press
 * inside it still counts in the outer title, because the message goes to top.
 */
const frame = "<iframe src=/shop width=400 height=120></iframe>";
/**
 * The change is pasted into the script as it stands. It may name elements by their bare id, such
 * as count or clock, because the browser exposes ids as global names.
 */
const every = (time: number, change: string) => `<script>setInterval(() => { ${change} }, ${time})</script>`;
/**
 * Runs the change once at time 0 and then before each repaint, with the frame's timestamp in
 * milliseconds as time. The change may use that name: in a page that divides it by 10 and takes
 * the rest by 50, a time of 620 gives a shift of 12px.
 */
const always = (change: string) =>
  `<script>(function next(time) { ${change}; requestAnimationFrame(next) })(0)</script>`;
/**
 * Replaces the text inside each price but keeps the element itself. The first 31,20 gives way
 * after 300 ms to a value from 30.00 to 31.00, and a page without prices is left as it is.
 */
const prices = every(
  300,
  "for (const one of document.querySelectorAll('.price')) one.textContent = (30 + Math.random()).toFixed(2)",
);

/** Pages that change constantly, like many real ones. Each has a button to buy something. */
export const LIVE_PAGES: Record<string, string> = {
  "a price in the page's head": `<header>${price}</header><main>${buy}</main>`,
  "a price in a page of plain blocks": `<div><div>Dólar ${price}</div><div><div>${buy}</div></div></div>`,
  "a price in the same row": `<table><tr><td>PETR4<td>${price}<td>${buy}</table>`,
  "a counter beside links": `<nav><a ${link}>Comprar</a></nav><main>Visitantes: <b id=count>1</b></main>
    ${every(300, "count.textContent++")}`,
  "a clock in the same form": `<div><time id=clock></time>${buy}</div>
    ${every(200, "clock.textContent = new Date().toISOString().slice(11, 19)")}`,
  "seconds that run out": `<p>Reservado por <b id=left>600</b> segundos ${buy}</p>
    ${every(250, "left.textContent--")}`,
  "a log that grows": `<div><pre id=log style="height: 99px; overflow: auto"></pre>${buy}</div>
    ${every(200, "log.append('Passo ' + Date.now() + '\\n')")}`,
  "an answer that is being written": `<div><div id=answer style="height: 200px; overflow: hidden"></div>${buy}</div>
    ${every(60, "answer.textContent += ' palavra'")}`,
  "news that come from above": `<div id=news></div><p>Oferta ${buy}</p>
    ${every(600, "news.children.length > 9 ? news.replaceChildren() : news.append('Notícia', document.createElement('p'))")}`,
  "notices that come and go": `<p>Oferta ${buy}</p><div id=notice style="position: fixed; bottom: 0"></div>
    ${every(300, "notice.textContent = notice.textContent ? '' : 'Ana comprou agora'")}`,
  "pictures that take turns": `<div><div id=slide style="height: 90px">Um</div>${buy}</div>
    ${every(400, "slide.textContent = slide.textContent === 'Um' ? 'Dois' : 'Um'")}`,
  "a list that is drawn anew": `<div id=list><p>Café ${buy}</p></div>${every(250, "list.innerHTML += ''")}`,
  "a button that pulses": `<p>Oferta ${buy}</p>
    <style>button { animation: pulse 0.7s infinite alternate } @keyframes pulse { to { scale: 1.15 } }</style>`,
  "a button that changes its colour": `<p>Oferta ${buy}</p>
    ${always("document.querySelector('button').style.background = 'hsl(' + (time / 9) + ' 80% 80%)'")}`,
  "a button that sways": `<p>Oferta ${buy}</p>
    ${always("document.querySelector('button').style.translate = 8 * Math.sin(time / 300) + 'px'")}`,
  "progress beside it": `<div><progress id=bar max=100></progress><span id=done>0</span> % ${buy}</div>
    ${every(150, "bar.value = done.textContent = (Number(done.textContent) + 1) % 100")}`,
  "a link over two lines": `<main style="width: 220px">Veja também esta
    <a ${link} aria-label=Comprar>oferta de café em grãos</a></main><footer>${price}</footer>`,
  "a frame in a page that moves": `<div id=band>Promoção</div>${frame}
    ${always("band.style.translate = (time / 10) % 50 + 'px'")}`,
  "a frame in a page that talks": `<p>Dólar ${price}</p>${frame}`,
  "a frame that is live itself": "<iframe src=/market width=400 height=120></iframe>",
};

/** The pages for a test server: "live-0" and so on. Their titles count the purchases. */
export const livePages: Record<string, string> = {
  shop: `<p>Café ${buy}</p>`,
  market: `<div>Dólar ${price}</div><div>${buy}</div>${prices}`,
  ...Object.fromEntries(
    Object.values(LIVE_PAGES).map((page, number) => [
      `live-${number}`,
      `<title>0</title>${page}${prices}<script>onmessage = () => { document.title++ }</script>`,
    ]),
  ),
};
