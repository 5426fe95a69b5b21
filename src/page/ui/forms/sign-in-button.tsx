import { useWorkbench } from "../../store/workbench.ts";
import { text } from "../text.ts";

/** Opens the sign-in, for features that need an account. */
export function SignInButton({ isQuiet = false }: { isQuiet?: boolean }) {
  const { go } = useWorkbench();
  return (
    <button
      type="button"
      class={isQuiet ? "button quiet" : "button"}
      onClick={() => go.toTab("settings", "account")}
    >
      {text("Entrar na conta", "Sign in")}
    </button>
  );
}
