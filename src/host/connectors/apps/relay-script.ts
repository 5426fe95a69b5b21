/**
 * Runs in the page that stands between the workbench and an app's view, and passes their messages on. It loads no view
 * unless the browser keeps its pages off the network: the connection below is then refused, or fails before there is
 * anybody to connect to. Where nothing is enforced it stays "new".
 */
export const RELAY_SCRIPT = `(() => {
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
      setTimeout(resolve, 3000, false);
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

  const start = () => {
    let origin;
    let view;
    const hear = ({ source, origin: from, data }) => {
      if (!isMessage(data)) return;
      if (source === parent) {
        if (!view) {
          if (data.method !== own + "resource-ready" || typeof data.params?.html !== "string") return;
          origin = from;
          view = openView();
        } else if (from === origin && !isOwn(data)) view.contentWindow.postMessage(data, "*");
      } else if (view && source === view.contentWindow && from === "null" && !isOwn(data)) {
        parent.postMessage(data, origin === "null" ? "*" : origin);
      }
    };
    const openView = () => {
      const frame = document.createElement("iframe");
      frame.title = "MCP App";
      frame.setAttribute("sandbox", "allow-scripts");
      frame.allow = "camera 'none'; microphone 'none'; geolocation 'none'; clipboard-read 'none'; clipboard-write 'none'; fullscreen 'none'";
      frame.referrerPolicy = "no-referrer";
      frame.src = new URL("view", location.href).href;
      let loaded = false;
      frame.onload = () => {
        // It has left its own document.
        if (loaded) {
          removeEventListener("message", hear);
          frame.remove();
        }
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
