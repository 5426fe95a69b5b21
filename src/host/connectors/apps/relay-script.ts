/**
 * Runs in the page that stands between the workbench and an app's view, and passes their messages on. It loads no view
 * unless the browser keeps its pages off the network: the connection below is then refused, or fails before there is
 * anybody to connect to. Where nothing is enforced it stays "new".
 *
 * A view that says too much would leave the workbench no time for anything else, so it is removed. The limit is in
 * characters a second, and even a short message counts as thousands: 300 of them, or one of a megabyte.
 */
export const RELAY_SCRIPT = `(() => {
  const mostSaid = 1_200_000;
  const leastCounted = 4000;
  const own = "ui/notifications/sandbox-";
  const isOwn = ({ method }) => typeof method === "string" && method.startsWith(own);
  const tell = (name) => parent.postMessage({ jsonrpc: "2.0", method: own + name, params: {} }, "*");

  const isConfined = async () => {
    let connection;
    try {
      connection = new RTCPeerConnection();
    } catch (error) {
      return error.name === "NotAllowedError" && error.message.includes("Connection-Allowlist");
    }
    const failed = new Promise((resolve) => {
      connection.oniceconnectionstatechange = () => {
        if (connection.iceConnectionState === "failed") resolve(true);
      };
      // A connection that is refused has failed by now, or does so right after: a busy machine may tell it late.
      connection.onicegatheringstatechange = () => {
        if (connection.iceGatheringState === "complete") setTimeout(resolve, 5000, false);
      };
      // Without a network it never gets that far.
      setTimeout(resolve, 20_000, false);
    });
    connection.createDataChannel("");
    await connection.setLocalDescription();
    return failed.finally(() => connection.close());
  };

  const isMessage = (data) => {
    if (typeof data !== "object" || data === null || Array.isArray(data) || data.jsonrpc !== "2.0") return false;
    if (typeof data.method === "string") return data.method.length < 256;
    return ["string", "number"].includes(typeof data.id) && ("result" in data || "error" in data);
  };

  const asJson = (data) => {
    try {
      return JSON.stringify(data) ?? "null";
    } catch {
      return "null";
    }
  };

  const start = () => {
    let origin;
    let view;
    let since = 0;
    let said = 0;
    const saysTooMuch = (text) => {
      const now = performance.now();
      if (now - since > 1000) [since, said] = [now, 0];
      said += Math.max(text.length, leastCounted);
      return said > mostSaid;
    };
    const close = () => {
      removeEventListener("message", hear);
      view.remove();
    };
    const hear = ({ source, origin: from, data }) => {
      if (source === parent) {
        if (!isMessage(data)) return;
        if (!view) {
          if (data.method !== own + "resource-ready" || typeof data.params?.html !== "string") return;
          origin = from;
          view = openView();
        } else if (from === origin && !isOwn(data)) view.contentWindow.postMessage(data, "*");
      } else if (view && source === view.contentWindow && from === "null") {
        const text = asJson(data);
        if (saysTooMuch(text)) {
          close();
          tell("overloaded");
          return;
        }
        // What was measured is passed on, and nothing else that the message may hold.
        const message = JSON.parse(text);
        if (isMessage(message) && !isOwn(message)) parent.postMessage(message, origin === "null" ? "*" : origin);
      }
    };
    const openView = () => {
      const frame = document.createElement("iframe");
      frame.title = "MCP App";
      frame.setAttribute("sandbox", "allow-scripts");
      frame.allow = "camera 'none'; microphone 'none'; geolocation 'none'; clipboard-read 'none'; clipboard-write 'none'; fullscreen 'none'; focus-without-user-activation 'none'";
      frame.referrerPolicy = "no-referrer";
      frame.src = new URL("view", location.href).href;
      let loaded = false;
      frame.onload = () => {
        // It has left its own document.
        if (loaded) close();
        loaded = true;
      };
      document.body.append(frame);
      return frame;
    };
    addEventListener("message", hear);
    tell("proxy-ready");
  };

  isConfined().then((confined) => (confined ? start() : tell("unavailable")), () => tell("unavailable"));
})();`;
