/*
 * Serves small HTML pages from a local server, each under its key as the path, and returns two
 * origins and a way to stop it. Many of the pages write the outcome of a press into their title,
 * so a test can see the effect from outside the page. Pages given by the caller join the built-in
 * ones. A few paths are answered before the lookup, with a redirect or with a page that holds a
 * frame from the second origin.
 */
import { createServer, type Server } from "node:http";
import type { AddressInfo } from "node:net";

/** Small pages with the difficulties of real ones. Each is served under its name, at two origins. */
const PAGES: Record<string, string> = {
  form: `<title>Cadastro</title>
    <h1>Cadastro</h1>
    <label>Nome <input id=who value="Rui"></label>
    <label>Senha <input type=password id=password value=segredo></label>
    <label>Cor <select id=colour><option>Azul<option>Verde<option disabled>Cinza</select></label>
    <label>Dia <input type=date></label>
    <label>Preço <input type=number></label>
    <label><input type=checkbox id=news onchange="this.replaceWith(this.cloneNode())"> Novidades</label>
    <label>Arquivo <input type=file id=file></label>
    <input type=button value=Enviar onclick="document.title = [who.value, colour.value, news.checked].join()">
    <p hidden>invisível</p>
    <script>console.log("pronto", JSON.stringify({ a: 1 }), 7); throw new Error("Falhou");</script>`,
  dialog: `<button id=buy onclick="document.title = 'comprado'">Comprar</button>
    <div id=cover style="position: fixed; inset: 0; background: #000a">
    <button onclick="cover.remove()" style="margin: 300px">Fechar o aviso</button></div>`,
  scroller: `<title>Livro</title><details><summary>Mais</summary><p>Anexo</p></details>
    <div style="height: 100px; overflow: auto"><p style="height: 300px">Início</p>
    <button onclick="document.title = 'fim'">Fim</button></div><p>Rodapé</p>`,
  moving: `<p style="height: 90000px">Créditos</p><script>setInterval(() => scrollBy(0, 9), 20)</script>`,
  clock: `<title>Relógio</title><p id=time>10:00:00</p><button onclick="document.title = 'parado'">Parar</button>
    <ul><li><span id=order>Pedido 1</span> <b id=price></b> <button onclick="document.title = 'cancelado'">Cancelar</button></ul>
    <script>setInterval(() => {
      time.textContent = new Date().toISOString().slice(11, 19);
      price.textContent = (30 + Math.random()).toFixed(2);
    }, 10)</script>`,
  rows: `<div id=rows></div><script>
    const draw = (...names) => names.forEach((name, at) => {
      const row = rows.children[at] ?? rows.appendChild(document.createElement("p"));
      if (!row.lastChild) row.innerHTML = "<span></span> <button onclick='title = previousElementSibling.textContent'>Apagar</button>";
      row.firstChild.textContent = name;
    });
    draw("Ana", "Bia");</script>`,
  login: `<title>Entrar</title><label>Usuário <input autofocus></label><label>Senha <input type=password></label>`,
  long: `<title>Longa</title><style>p { height: 3000px; background: linear-gradient(red, blue) }</style>
    <p></p><button onclick="document.title = 'fundo'">No fundo</button>`,
  windows: `<title>Janelas</title><button onclick="for (let i = 0; i < 100; i++) window.open('/form?' + i)">Abrir</button>`,
  hangs: `<title>Parada</title><button onclick="for (;;);">Parar tudo</button>`,
  components: `<title>Peças</title>
    <my-form style="display: contents">Salvar</my-form>
    <label style="position: relative"><input type=checkbox id=own style="position: absolute; width: 1px; height: 1px;
      opacity: 0"> Aceito</label>
    <button onclick="document.title = confirm('Apagar?')">Apagar</button>
    <details><summary>Mais</summary><div contenteditable aria-label=Nota></div>Aberto</details>
    <script>customElements.define("my-form", class extends HTMLElement {
      connectedCallback() {
        const root = this.attachShadow({ mode: "open" });
        root.innerHTML = "<p>Na sombra</p><label>Nome <input></label><button><slot></slot></button>" +
          "<input type=password value=segredo>";
        root.querySelector("button").onclick = () => {
          document.title = [root.querySelector("input").value, own.checked].join();
        };
      }
    })</script>`,
  keys: `<title>-</title><script>addEventListener("keydown", ({ key }) => { document.title += key + "-" })</script>`,
  counter: `<title>0</title><button onclick="document.title = Number(document.title) + 1">Contar</button>`,
  empty: "<title>Vazia</title>",
};

/**
 * A running server. Both origins lead to the same pages, so a test changes the site by changing
 * the origin alone.
 */
export interface Site {
  /**
   * Has no slash at the end, so a page's address is this, a slash and its name.
   */
  origin: string;
  /** Another site, which the browser isolates from the first. */
  otherOrigin: string;
  /**
   * Returns at once, without waiting for the server to finish closing.
   */
  close(): void;
}

/**
 * Resolves once the server accepts connections. The system picks a free port, so several sites can
 * run side by side, and the caller must close each.
 */
export async function serveSite(pages: Record<string, string> = {}): Promise<Site> {
  // A page of the caller's replaces a built-in one of the same name. The names handled below, such
  // as "frames" and "endless", can't be replaced, since they are answered first.
  const all = { ...PAGES, ...pages };
  const server: Server = createServer(({ url = "/" }, reply) => {
    // The base only makes the bare path parse. The query falls away, so "/form?7" gives "form",
    // which the page that opens a hundred windows relies on.
    const name = new URL(url, "http://localhost").pathname.slice(1);
    // Leads back to itself, so a load never reaches a page and ends when the browser gives up
    // following.
    if (name === "endless") return reply.writeHead(302, { location: "/endless" }).end();
    if (name === "elsewhere") return reply.writeHead(302, { location: "http://example.com/" }).end();
    // Leads out of the web to a scheme that the browser can't show as a page.
    if (name === "post") return reply.writeHead(302, { location: "mailto:ana@example.com" }).end();
    const headers = { "content-type": "text/html; charset=utf-8" };
    if (name === "frames") {
      const inner = `http://localhost:${(server.address() as AddressInfo).port}/form`;
      return reply
        .writeHead(200, headers)
        .end(`<title>Molduras</title><p>Fora</p><iframe src="${inner}" width=500 height=300
          style="margin: 40px; border: 3px solid"></iframe>`);
    }
    const page = all[name];
    // Compared with undefined and not by truth, so a page without any text would still be found.
    // An unknown name gets 404 and a short text.
    return reply.writeHead(page === undefined ? 404 : 200, headers).end(page ?? "nada");
  }).listen(0, "127.0.0.1");
  // The event fires in a later turn, so a listener added after the call to listen still hears it.
  await new Promise((resolve) => server.once("listening", resolve));
  const { port } = server.address() as AddressInfo;
  return {
    origin: `http://127.0.0.1:${port}`,
    otherOrigin: `http://localhost:${port}`,
    close: () => {
      // Closing alone only refuses new connections and waits for those in use, which a browser may
      // hold open for long. Cutting them lets the server end.
      server.closeAllConnections();
      server.close();
    },
  };
}
