/** The page that shows the tasks. It draws the result of its call, and marks tasks as done with another call. */
export const TASK_BOARD = `<!doctype html>
<html>
<head>
<meta charset="utf-8">
<style>
  :root { color-scheme: light dark; font: 13px/1.5 system-ui, sans-serif }
  body { margin: 0; padding: 12px }
  ul { list-style: none; margin: 0; padding: 0; display: grid; gap: 6px }
  li { display: flex; gap: 8px; align-items: center }
  .done { text-decoration: line-through; opacity: .6 }
  button { font: inherit; padding: 2px 10px; border-radius: 6px; border: 1px solid #8886; background: none; color: inherit }
</style>
</head>
<body>
<ul id="tasks"></ul>
<p id="problem" role="status"></p>
<script>
  let calls = 0;
  const waiting = new Map();
  const send = (message) => parent.postMessage({ jsonrpc: "2.0", ...message }, "*");
  const ask = (method, params) => new Promise((resolve, reject) => {
    waiting.set(++calls, { resolve, reject });
    send({ id: calls, method, params });
  });
  const draw = ({ structuredContent }) => {
    const rows = structuredContent.tasks.map(({ id, title, done }) => {
      const row = document.createElement("li");
      const text = document.createElement("span");
      text.textContent = title;
      text.className = done ? "done" : "";
      row.append(text);
      if (!done) {
        const button = document.createElement("button");
        button.textContent = "Feito";
        button.setAttribute("aria-label", "Feito: " + title);
        button.onclick = () => ask("tools/call", { name: "tasks_finish", arguments: { id } }).then(draw, (error) => {
          document.getElementById("problem").textContent = error.message;
        });
        row.append(button);
      }
      return row;
    });
    document.getElementById("tasks").replaceChildren(...rows);
    const { width, height } = document.documentElement.getBoundingClientRect();
    send({ method: "ui/notifications/size-changed", params: { width, height } });
  };
  addEventListener("message", ({ data }) => {
    if (data.method === "ui/notifications/tool-result") draw(data.params);
    const call = waiting.get(data.id);
    waiting.delete(data.id);
    if (call && data.error) call.reject(new Error(data.error.message));
    else call?.resolve(data.result);
  });
  ask("ui/initialize", {
    protocolVersion: "2026-01-26",
    appInfo: { name: "tasks", version: "1" },
    appCapabilities: {},
  }).then(() => send({ method: "ui/notifications/initialized", params: {} }));
</script>
</body>
</html>
`;
