import { useEffect } from "preact/hooks";
import type { Session } from "../../store/session/session.ts";
import { useWorkbench } from "../../store/workbench.ts";
import { announce } from "../../ui/announce.tsx";
import { minuteClock } from "../../ui/clock.ts";
import { Mark } from "../../ui/mark.tsx";
import { computerOf, minutesLeft } from "./computer.ts";
import { texts } from "./texts.ts";
import "./cloud.css";

const READ_EVERY_MS = 60_000;

/** Warns in time that the session's computer will end, together with all changes that are not pushed. */
export function EndingSoon({ session }: { session: Session }) {
  const { host, layout } = useWorkbench();
  const computer = computerOf(host, session);
  const id = session.id.value;
  useEffect(() => {
    if (id === null) return;
    // The repositories panel shows why the service can't be reached.
    const read = () => void computer.readClocks().catch(() => undefined);
    read();
    const timer = setInterval(read, READ_EVERY_MS);
    return () => clearInterval(timer);
  }, [computer, id]);
  const lifecycle = computer.lifecycle.value;
  const left = lifecycle && minutesLeft(lifecycle, minuteClock.value);
  const isNear = left !== null;
  useEffect(() => {
    // Announced once, not with every minute.
    if (left !== null) announce(texts.endsIn(left));
  }, [isNear]);
  if (left === null) return null;
  return (
    <div class="place-note">
      <Mark state="waits" />
      <span class="grow">{texts.endsIn(left)}</span>
      {layout.panel.value !== "repositories" && (
        <button
          type="button"
          class="button quiet"
          onClick={() => {
            layout.panel.value = "repositories";
          }}
        >
          {texts.repositories()}
        </button>
      )}
    </div>
  );
}
