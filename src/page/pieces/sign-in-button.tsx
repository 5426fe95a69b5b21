import { text } from "../language.ts";
import { useWorkbench } from "../store/workbench.ts";

/** Begins to sign in and shows how that goes, for features that need an account. */
export function SignInButton({ isQuiet = false }: { isQuiet?: boolean }) {
  const { account, go, host } = useWorkbench();
  const begin = () => {
    go.toTab("settings", "account");
    // The page that opens shows why it failed.
    if (!account.signIn.peek().signingIn) host.request("app/auth/signIn").catch(console.error);
  };
  return (
    <button type="button" class={isQuiet ? "button quiet" : "button"} onClick={begin}>
      {text("Entrar na conta", "Sign in")}
    </button>
  );
}
