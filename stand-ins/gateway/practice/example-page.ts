/** A page on which the practice model demonstrates the browser. */
export const EXAMPLE_PAGE = `<!doctype html>
<html lang="pt-BR">
<meta charset="utf-8">
<meta name="viewport" content="width=device-width">
<title>Página de prática / Practice page</title>
<style>
  :root { color-scheme: light dark }
  body { font: 16px/1.5 system-ui, sans-serif; max-width: 26rem; margin: 3rem auto; padding: 0 1rem }
  input { font: inherit; padding: .5rem .75rem; border-radius: 8px; border: 1px solid #8886 }
</style>
<h1>Página de prática<br>Practice page</h1>
<p><label>Nome / Name<br><input name="name" autocomplete="off"></label></p>
<p id="greeting"></p>
<script>
  document.querySelector("input").addEventListener("input", ({ target }) => {
    document.querySelector("#greeting").textContent = target.value && "Olá / Hello, " + target.value;
  });
</script>
</html>`;
