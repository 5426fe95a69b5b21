/**
 * Builds the HTML of the device sign-in page, in Portuguese and English. The frame is the same
 * each time, and its middle depends on the decision: a closing message for a decided attempt, a
 * form asking for the code when no attempt was found, or the approve and refuse buttons for a
 * pending one. The code passes through the escaping helper before it enters the markup.
 */
type Decision = "pending" | "approved" | "refused" | undefined;

/** The page that signs in with one click, and says what the sign-in is for. */
export function signInPage(userCode: string, decision: Decision): string {
  return `<!doctype html>
<html lang="pt-BR">
<meta charset="utf-8">
<meta name="viewport" content="width=device-width">
<title>Entrar / Sign in</title>
<style>
  :root { color-scheme: light dark }
  body { font: 16px/1.5 system-ui, sans-serif; display: grid; place-items: center; min-height: 90vh; margin: 0 16px }
  main { max-width: 26rem; text-align: center }
  .code { font: 600 2rem/1.2 ui-monospace, monospace; letter-spacing: .08em; margin: 1rem 0 1.5rem }
  button, input { font: inherit; padding: .6rem 1.4rem; border-radius: 8px; border: 1px solid #8886; margin: .25rem }
  .primary { background: #2a6b90; border-color: #2a6b90; color: #fff }
  .quiet { opacity: .75; font-size: .9rem }
</style>
<main>${content(userCode, decision)}
<p class="quiet">Este é um gateway de prática nesta máquina: nenhuma conta é necessária.<br>
This is a practice gateway on this machine: no account is needed.</p></main>
</html>`;
}

function content(userCode: string, decision: Decision): string {
  if (decision === "approved") {
    return "<h1>Pronto / Done</h1><p>Pode fechar esta página.<br>You can close this page.</p>";
  }
  if (decision === "refused")
    return "<h1>Recusado / Refused</h1><p>Ninguém entrou.<br>Nobody was signed in.</p>";
  if (decision === undefined) {
    // An empty code means that the visitor has just arrived, so the hint about an unknown code is
    // left out. The form has no action, so it sends user_code as a query to the address that is
    // already open.
    const hint = userCode === "" ? "" : "<p>Código desconhecido ou vencido.<br>Unknown or expired code.</p>";
    return `<h1>Entrar / Sign in</h1>${hint}<form><p><label>Código / Code<br>
<input name="user_code" autofocus required></label></p><button class="primary">Continuar / Continue</button></form>`;
  }
  const code = escaped(userCode.toUpperCase());
  // The hidden field sends the shown code along with the pressed button, so the decision reaches
  // this attempt and not another.
  return `<h1>Entrar / Sign in</h1><p>O código é o mesmo que no aplicativo?<br>Is this the code in the application?</p>
<p class="code">${code}</p>
<form method="post" action="/device"><input type="hidden" name="user_code" value="${code}">
<button class="primary" name="decision" value="approve" autofocus>Entrar / Sign in</button>
<button name="decision" value="refuse">Recusar / Refuse</button></form>`;
}

function escaped(text: string): string {
  // One pass over the text keeps the inserted ampersands from being escaped again: "<" becomes
  // "&#60;". The double quote matters because the code also stands inside a quoted attribute.
  return text.replace(/[&<>"]/g, (letter) => `&#${letter.charCodeAt(0)};`);
}
